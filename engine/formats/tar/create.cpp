#include "engine/formats/tar/tar_handler.h"

int CreateTar(EngineRun&) {
    return ArcImpossible;
}
