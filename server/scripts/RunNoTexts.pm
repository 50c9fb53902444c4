package RunNoTexts;

# ExifTool could take a text in a file for the description of a tag, and run it as a program. Read by ExifTool as its
# settings, this refuses: true descriptions are never asked for both of their values.

use strict;
use warnings;

{
    no warnings 'redefine';
    my $get_value = \&Image::ExifTool::GetValue;
    *Image::ExifTool::GetValue = sub ($$;$) {
        return () if ref $_[1] and $_[2] and $_[2] eq 'Both';
        goto &$get_value;
    };
}

# ExifTool reads no other settings then. This stands for the user's own.
push @Image::ExifTool::configFiles, undef if $ENV{EXIFTOOL_HOME};

1;
