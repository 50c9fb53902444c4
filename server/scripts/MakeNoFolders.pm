package MakeNoFolders;

# ExifTool makes the folder of its output when that is missing. At the place of a drive that has just been unmounted,
# this would look like the drive, with all photos deleted. Loaded into ExifTool before its own code, this refuses.

use strict;
use warnings;
use Errno ();

BEGIN {
    no warnings 'once';
    *CORE::GLOBAL::mkdir = sub { $! = Errno::ENOENT; return 0 };
}

1;
