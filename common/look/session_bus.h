#pragma once

// Whether the session has a bus, which may not answer. Where there is none, programs that ask for it may start one.
bool IsSessionBusNamed();

// Whether Qt can talk on the session bus. When that doesn't answer, this waits for it without an end.
bool HasSessionBus();
