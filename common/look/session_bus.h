#pragma once

// Whether Qt can talk on the session bus. Where there is none Qt would try to start one, so this comes first.
bool HasSessionBus();
