# Shows the system's file picker and prints the full path of each chosen file on a line of its own; nothing when
# the user cancels.

# The server reads UTF-8; without this, names in other scripts arrive as question marks.
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false

Add-Type -AssemblyName System.Windows.Forms

# Without an owner in front, the picker opens behind the browser that asked for it. Being the first window, the
# owner also takes the wish to start hidden, with which the server keeps the console away, upon itself.
$owner = New-Object System.Windows.Forms.Form -Property @{
  TopMost       = $true
  ShowInTaskbar = $false
  Opacity       = 0
  StartPosition = 'CenterScreen'
}
$owner.Show()
$owner.Activate()

$media = '*.jpg;*.jpeg;*.png;*.webp;*.tif;*.tiff;*.bmp;*.dng;*.raw;*.cr2;*.cr3;*.nef;*.arw;*.orf;*.rw2;*.mp4;*.mov;*.avi;*.mkv'
$picker = New-Object System.Windows.Forms.OpenFileDialog -Property @{
  Title       = 'Select files to import'
  Filter      = "Images and Videos|$media|All files|*.*"
  Multiselect = $true
}
if ($picker.ShowDialog($owner) -eq [System.Windows.Forms.DialogResult]::OK) {
  foreach ($path in $picker.FileNames) { [Console]::Out.WriteLine($path) }
}

$owner.Close()
