#include "edition.h"

#ifdef KELVANE_OLD_EDITION
const KelvaneApiSWVersion libraryVersion = {{2, 6, 2, 0}};
#else
const KelvaneApiSWVersion libraryVersion = {{2, 7, 0, 0}};
#endif
