/* Incomplete L U factorizations. */
#ifndef ZEPH_ILU_H
#define ZEPH_ILU_H

#include "zeph/precon.h"

/* What an entry is measured against before it is dropped. */
enum { ZEPH_DROP_BY_DIAGONAL = 0, ZEPH_DROP_BY_INVERSE = 1, ZEPH_DROP_BY_NORM = 2 };

VELDRIS_BEGIN_C

extern const char* const zeph_drop_style_names[3];

VELDRIS_END_C
#endif
