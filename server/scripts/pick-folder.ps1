# Shows the system's folder picker and prints the full path of the chosen folder; nothing when the user cancels.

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

$picker = New-Object System.Windows.Forms.FolderBrowserDialog
if ($picker.ShowDialog($owner) -eq [System.Windows.Forms.DialogResult]::OK) {
  [Console]::Out.Write($picker.SelectedPath)
}

$owner.Close()
