# Tells the app which application and window are in front: it answers each line of input with one line of JSON.
# NativeActivityReader describes both.
$ErrorActionPreference = 'Stop'

# The console's own streams would use the system's code page.
$utf8 = New-Object System.Text.UTF8Encoding $false
$questions = New-Object System.IO.StreamReader ([Console]::OpenStandardInput()), $utf8
$answers = New-Object System.IO.StreamWriter ([Console]::OpenStandardOutput()), $utf8
$answers.AutoFlush = $true

Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;
using System.Text;

public static class Desk {
  delegate bool Visit(IntPtr window, IntPtr state);
  [DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint pid);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int size);
  [DllImport("user32.dll")] static extern bool EnumChildWindows(IntPtr window, Visit visit, IntPtr state);
  [DllImport("user32.dll")] static extern IntPtr OpenInputDesktop(uint flags, bool inherit, uint access);
  [DllImport("user32.dll")] static extern bool CloseDesktop(IntPtr desktop);
  [DllImport("kernel32.dll")] static extern IntPtr OpenProcess(uint access, bool inherit, int pid);
  [DllImport("kernel32.dll", CharSet = CharSet.Unicode)] static extern bool QueryFullProcessImageName(IntPtr process, uint flags, StringBuilder path, ref int size);
  [DllImport("kernel32.dll")] static extern bool CloseHandle(IntPtr handle);

  public static int Owner(IntPtr window) {
    uint pid;
    GetWindowThreadProcessId(window, out pid);
    return (int)pid;
  }

  // Store apps show themselves inside a window of another process.
  public static int Guest(IntPtr window) {
    int host = Owner(window), guest = host;
    EnumChildWindows(window, (child, state) => {
      int pid = Owner(child);
      if (pid == host) return true;
      guest = pid;
      return false;
    }, IntPtr.Zero);
    return guest;
  }

  // Asks only for PROCESS_QUERY_LIMITED_INFORMATION, which is granted for programs that run as administrator too.
  public static string ProgramFile(int pid) {
    IntPtr process = OpenProcess(0x1000, false, pid);
    if (process == IntPtr.Zero) return null;
    var path = new StringBuilder(32768);
    int size = path.Capacity;
    bool found = QueryFullProcessImageName(process, 0, path, ref size);
    CloseHandle(process);
    return found ? path.ToString() : null;
  }

  public static string Title(IntPtr window) {
    var text = new StringBuilder(1024);
    GetWindowText(window, text, text.Capacity);
    return text.ToString();
  }

  // On a locked screen the desktop that takes the input is the system's own, which no program may open.
  public static bool Locked() {
    IntPtr desktop = OpenInputDesktop(0, false, 1);
    if (desktop == IntPtr.Zero) return true;
    CloseDesktop(desktop);
    return false;
  }
}
'@

# Browsers for which there is an extension.
$chromium = 'chrome', 'msedge', 'brave', 'vivaldi', 'opera', 'chromium'

# Every browser that the system knows, by the name of its program.
$browsers = @('HKLM:', 'HKCU:' | ForEach-Object {
  Get-ItemProperty "$_\Software\Clients\StartMenuInternet\*\shell\open\command" -ErrorAction SilentlyContinue |
    ForEach-Object { [IO.Path]::GetFileNameWithoutExtension(([string]$_.'(default)' -replace '^"([^"]*)".*$', '$1')) }
})

function Read-Front($question) {
  if ([Desk]::Locked()) { return @{ reason = 'locked' } }
  $window = [Desk]::GetForegroundWindow()
  if ($window -eq [IntPtr]::Zero) { return @{} }
  $process = Get-Process -Id ([Desk]::Owner($window)) -ErrorAction SilentlyContinue
  if ($process -and $process.Name -eq 'ApplicationFrameHost') {
    $process = Get-Process -Id ([Desk]::Guest($window)) -ErrorAction SilentlyContinue
  }
  if (-not $process -or $process.Id -eq $question.ownPid) { return @{} }
  if ($process.Name -eq 'LockApp') { return @{ reason = 'locked' } }

  # From the program's file: MainModule can't be read of a program that runs as administrator, and an app must have
  # the same name at every read, or an exclusion by name misses it.
  $name = try { [Diagnostics.FileVersionInfo]::GetVersionInfo([Desk]::ProgramFile($process.Id)).FileDescription } catch { $null }
  if (-not $name) { $name = $process.Name }
  $front = @{
    appId = "$($process.Name).exe".ToLowerInvariant()
    appName = $name
    pid = $process.Id
    browser = $chromium -contains $process.Name
  }
  $excluded = $question.excludedApps -contains $front.appId -or $question.excludedApps -contains $name
  # The title of a browser's window could be that of a private page.
  if ($question.identityOnly -or $excluded -or $front.browser -or $browsers -contains $process.Name) { return $front }
  $front.windowId = [string]$window
  $front.title = [Desk]::Title($window)
  return $front
}

while ($null -ne ($line = $questions.ReadLine())) {
  $front = try { Read-Front (ConvertFrom-Json $line) } catch { @{ reason = 'unavailable' } }
  $answers.Write((ConvertTo-Json $front -Compress) + "`n")
}
