; Starts the version of Vorelith that the file "current" names, without a console. It never changes, whatever versions come.
Unicode true
Target amd64-unicode
Name "Vorelith"
OutFile "${OUT}"
Icon "${ICON}"
RequestExecutionLevel user
SilentInstall silent
; It is signed after it was made.
CRCCheck off
!include LogicLib.nsh

Section
  FileOpen $0 "$EXEDIR\current" r
  FileRead $0 $1
  FileClose $0
  ${Do}
    StrCpy $2 $1 1 -1
    ${If} $2 == "$\r"
    ${OrIf} $2 == "$\n"
      StrCpy $1 $1 -1
    ${Else}
      ${Break}
    ${EndIf}
  ${Loop}
  StrCpy $2 "$EXEDIR\versions\$1"
  System::Call 'kernel32::SetEnvironmentVariable(t "VORELITH_STARTER", t "$EXEPATH")'
  ; CREATE_NO_WINDOW: node.exe would open a console, and so would each program that it starts.
  System::Call '*(&i4 104, &i100) p.r4'
  System::Call '*(p, p, i, i) p.r5'
  ; A link may be longer than a variable can hold.
  System::Call 'kernel32::GetCommandLineW() p.r3'
  System::Call 'shlwapi::PathGetArgsW(p r3) p.r3'
  StrCpy $6 '"$2\node.exe" --max-semi-space-size=4 "$2\start.js" '
  System::Alloc 70000
  Pop $7
  System::Call 'kernel32::lstrcpyW(p r7, w r6)'
  System::Call 'kernel32::lstrcatW(p r7, p r3)'
  ; Windows lets the program that the person has just used bring a window forward, and this passes it on.
  System::Call 'user32::AllowSetForegroundWindow(i -1)'
  System::Call 'kernel32::CreateProcessW(w "$2\node.exe", p r7, p 0, p 0, i 0, i 0x08000000, p 0, w "$EXEDIR", p r4, p r5) i.r0'
  ${If} $0 == 0
    MessageBox MB_ICONSTOP "Vorelith can't start. Please install it again."
  ${EndIf}
SectionEnd
