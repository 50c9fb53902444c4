package EndWithParent;

# ExifTool waits for more work for ever, busily, even when the program that gave it work has crashed. Loaded into
# it, this ends it half a minute later, when a write that was still under way is done.

use strict;
use warnings;

my $parent   = getppid();
my $orphaned = 0;

$SIG{ALRM} = sub {
    $orphaned++ if getppid() != $parent;
    exit if $orphaned > 6;
    alarm 5;
};
alarm 5;

1;
