"""Writes a cabinet whose LZX folder uses, at random, what our own encoder never does: aligned and uncompressed
blocks, long codes and the translation of calls. What it unpacks to is for cabextract to say.

    random_lzx.py SEED WINDOW_BITS FILE
"""
import random
import struct
import sys

FRAME = 32768
VERBATIM, ALIGNED, UNCOMPRESSED = 1, 2, 3
random.seed(sys.argv[1])
window_bits = int(sys.argv[2])
slots = {20: 42, 21: 50}.get(window_bits, 2 * window_bits)
extra = [min(max(slot // 2 - 1, 0), 17) for slot in range(slots)]
bases = [sum(1 << bits for bits in extra[:slot]) for slot in range(slots)]
frames, packed, bits = [], bytearray(), ""


def put(value, count):
    global bits
    bits += format(value, f"0{count}b") if count else ""
    while len(bits) >= 16:
        packed.extend(struct.pack("<H", int(bits[:16], 2)))
        bits = bits[16:]


def random_code(symbols, longest):
    """The lengths of a complete code, and each symbol's code with its length."""
    lengths = [0]
    while len(lengths) < symbols:
        at = random.choice([at for at, length in enumerate(lengths) if length < longest])
        lengths[at] += 1
        lengths.append(lengths[at])
    random.shuffle(lengths)
    codes, code = {}, 0
    for length, symbol in sorted((length, symbol) for symbol, length in enumerate(lengths)):
        codes[symbol] = code >> (16 - length), length
        code += 1 << (16 - length)
    return lengths, codes


def put_lengths(old, new):
    lengths, codes = random_code(20, 15)
    for length in lengths:
        put(length, 4)
    for before, now in zip(old, new):
        put(*codes[(before - now) % 17])


def advance(count):
    global done
    done += count
    if done % FRAME == 0 or done == total:
        put(0, -len(bits) % 16)
        frames.append((bytes(packed), (done - 1) % FRAME + 1))
        packed.clear()


def put_item(room):
    slot, length = random.randrange(slots), min(random.choice([2, 3, 8, 9, 30, 257]), room)
    offset = random.randrange(1 << extra[slot])
    if random.random() < 0.7 or length < 2 or done < 2 or bases[slot] + offset > min(done, (1 << window_bits) - 1):
        put(*main[random.choice([0, 0, 0, 0xFF, 0xE8, random.randrange(256)])])
        return 1
    put(*main[256 + 8 * slot + min(length - 2, 7)])
    if length >= 9:
        put(*long[length - 9])
    if kind == ALIGNED and extra[slot] >= 3:
        put(offset >> 3, extra[slot] - 3)
        put(*aligned[offset & 7])
    else:
        put(offset, extra[slot])
    return length


total, done = 9 * FRAME + 777, 0
main_lengths, long_lengths = [0] * (256 + 8 * slots), [0] * 249
put(1, 1)
put(12_000_000, 32)
while done < total:
    kind = random.choice([VERBATIM, ALIGNED, UNCOMPRESSED]) if done else ALIGNED
    size = min(random.choice([FRAME - done % FRAME, random.randrange(1, 20_000)]), total - done)
    end = done + size
    put(kind, 3)
    put(size, 24)
    if kind == UNCOMPRESSED:
        put(0, 16 - len(bits))
        packed.extend(struct.pack("<3I", *(random.randrange(1, min(done, FRAME - 3) + 1) for _ in range(3))))
        while done < end:
            packed.append(random.choice([0, 0, 0xE8, 7]))
            advance(1)
        packed.extend(bytes(size % 2))
        continue
    if kind == ALIGNED:
        lengths, aligned = random_code(8, 7)
        for length in lengths:
            put(length, 3)
    (new_main, main), (new_long, long) = random_code(len(main_lengths), 16), random_code(249, 16)
    put_lengths(main_lengths[:256], new_main[:256])
    put_lengths(main_lengths[256:], new_main[256:])
    put_lengths(long_lengths, new_long)
    main_lengths, long_lengths = new_main, new_long
    while done < end:
        advance(put_item(min(end - done, FRAME - done % FRAME)))

blocks = b"".join(struct.pack("<IHH", 0, len(data), length) + data for data, length in frames)
files = struct.pack("<IIHHHH", total, 0, 0, 0x5021, 0, 0x20) + b"data\0"
start = 36 + 8 + len(files)
with open(sys.argv[3], "wb") as out:
    out.write(struct.pack("<4s5I2B5H", b"MSCF", 0, start + len(blocks), 0, 44, 0, 3, 1, 1, 1, 0, 0, 0))
    out.write(struct.pack("<IHH", start, len(frames), window_bits << 8 | 3) + files + blocks)
