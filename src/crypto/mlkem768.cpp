#include "crypto/mlkem768.h"
