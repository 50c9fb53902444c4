package EndWithParent;

# ExifTool waits for more work for ever, busily, even when the program that gave it work has crashed. Loaded into
# it, this ends it half a minute later, when a write that was still under way is done.

use strict;
use warnings;
use POSIX ();

my $parent   = getppid();
my $orphaned = 0;

my $look = POSIX::SigAction->new(
    sub {
        $orphaned++ if getppid() != $parent;
        exit if $orphaned > 6;
        alarm 5;
    },
    POSIX::SigSet->new,
    # Else the look would break off the wait for work, at which ExifTool ends.
    &POSIX::SA_RESTART,
);
# Between two steps of the program, not within one.
$look->safe(1);
POSIX::sigaction( &POSIX::SIGALRM, $look );
alarm 5;

1;
