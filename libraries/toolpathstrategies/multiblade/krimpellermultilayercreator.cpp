#include "toolpathstrategies/multiblade/krimpellermultilayercreator.h"
