#pragma once

#include <atomic>
#include <new>
#include <utility>

#include "engine/bridge/interfaces.h"

// Lifetimes of the objects that travel between the 7-Zip engine and us.

namespace sz {

// Holds one reference.
template <typename Interface>
class Ref {
public:
    Ref() = default;
    explicit Ref(Interface* object) : m_object(object) {
        if (object) object->AddRef();
    }
    Ref(const Ref& other) : Ref(other.m_object) {}
    Ref(Ref&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    Ref& operator=(Ref other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }
    ~Ref() {
        if (m_object) m_object->Release();
    }

    Interface* get() const { return m_object; }
    Interface* operator->() const { return m_object; }
    explicit operator bool() const { return m_object; }
    Interface* release() { return std::exchange(m_object, nullptr); }
    void** receive() { return reinterpret_cast<void**>(&m_object); }  // for calls that give a reference; empty before

    template <typename Other>
    Ref<Other> as() const {
        Ref<Other> other;
        if (m_object) m_object->QueryInterface(Other::id, other.receive());
        return other;
    }

private:
    Interface* m_object = nullptr;
};

template <typename Object, typename... Arguments>
Ref<Object> make(Arguments&&... arguments) {
    return Ref<Object>(new Object(std::forward<Arguments>(arguments)...));
}

// An object that serves these interfaces. Its count starts at 0: whoever makes it takes the first reference.
template <typename First, typename... Others>
class Served : public First, public Others... {
public:
    Result QueryInterface(const Guid& id, void** object) final {
        *object = nullptr;
        if (id == unknownId) *object = static_cast<First*>(this);
        offer<First>(id, object);
        (offer<Others>(id, object), ...);
        if (!*object) return NoInterface;
        AddRef();
        return Ok;
    }
    uint32_t AddRef() final { return ++m_references; }
    uint32_t Release() final {
        const uint32_t left = --m_references;
        if (left == 0) delete this;
        return left;
    }

protected:
    Served() = default;
    virtual ~Served() = default;

private:
    template <typename Interface>
    void offer(const Guid& id, void** object) {
        if (!*object && Interface::answers(id)) *object = static_cast<Interface*>(this);
    }
    std::atomic<uint32_t> m_references = 0;
};

// Moves the position `at` of a stream as InStream::Seek is told to.
inline Result seek(int64_t offset, uint32_t origin, uint64_t end, uint64_t& at, uint64_t* position) {
    const uint64_t from[] = {0, at, end};
    if (origin > 2) return BadSeek;
    int64_t wanted = 0;
    if (__builtin_add_overflow(static_cast<int64_t>(from[origin]), offset, &wanted) || wanted < 0) return NegativeSeek;
    at = static_cast<uint64_t>(wanted);
    if (position) *position = at;
    return Ok;
}

// No exception may pass through the engine's frames.
template <typename Work>
Result guarded(Work work) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return OutOfMemory;
    } catch (...) {
        return Failed;
    }
}

}  // namespace sz
