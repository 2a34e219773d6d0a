; Puts this version in the place of those that are there, for this person alone.
Unicode true
Target amd64-unicode
Name "Vorelith"
OutFile "${OUT}"
Icon "${ICON}"
UninstallIcon "${ICON}"
RequestExecutionLevel user
InstallDir "$LOCALAPPDATA\Programs\Vorelith"
SetCompressor /SOLID lzma
!include LogicLib.nsh
!include MUI2.nsh
!define MUI_ICON "${ICON}"
!define MUI_UNICON "${ICON}"
!define MUI_FINISHPAGE_RUN "$INSTDIR\Vorelith.exe"
!insertmacro MUI_PAGE_INSTFILES
!insertmacro MUI_PAGE_FINISH
!insertmacro MUI_UNPAGE_CONFIRM
!insertmacro MUI_UNPAGE_INSTFILES
!insertmacro MUI_LANGUAGE "English"
!ifdef SIGN
  !uninstfinalize '${SIGN} "%1"'
!endif
!define UNINSTALL "Software\Microsoft\Windows\CurrentVersion\Uninstall\Vorelith"
!define SCHEME "Software\Classes\zentristudio"

; A running program can't be replaced or deleted, and half of one would be left. Nobody can write into it either.
!macro CloseFirst
  FindFirst $0 $1 "$INSTDIR\versions\*"
  ${DoWhile} $1 != ""
    ${If} ${FileExists} "$INSTDIR\versions\$1\node.exe"
      ${Do}
        ClearErrors
        FileOpen $2 "$INSTDIR\versions\$1\node.exe" a
        ${IfNot} ${Errors}
          FileClose $2
          ${Break}
        ${EndIf}
        ${If} ${Cmd} `MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "Vorelith is running. Close it, then try again." /SD IDCANCEL IDCANCEL`
          SetErrorLevel 2
          Quit
        ${EndIf}
      ${Loop}
    ${EndIf}
    FindNext $0 $1
  ${Loop}
  FindClose $0
!macroend

Section
  !insertmacro CloseFirst
  SetOutPath "$INSTDIR"
  RMDir /r "$INSTDIR\versions\${VERSION}"
  File /r "${FOLDER}/*"
  ; What an earlier update has left open is settled by this.
  Delete "$INSTDIR\trial"
  Delete "$INSTDIR\refused"
  FileOpen $0 "$INSTDIR\current" w
  FileWrite $0 "${VERSION}$\n"
  FileClose $0
  FindFirst $0 $1 "$INSTDIR\versions\*"
  ${DoWhile} $1 != ""
    ${If} $1 != "."
    ${AndIf} $1 != ".."
    ${AndIf} $1 != "${VERSION}"
      RMDir /r "$INSTDIR\versions\$1"
    ${EndIf}
    FindNext $0 $1
  ${Loop}
  FindClose $0
  WriteUninstaller "$INSTDIR\uninstall.exe"
  CreateShortcut "$SMPROGRAMS\Vorelith.lnk" "$INSTDIR\Vorelith.exe"
  WriteRegStr HKCU "${SCHEME}" "" "URL:Vorelith"
  WriteRegStr HKCU "${SCHEME}" "URL Protocol" ""
  WriteRegStr HKCU "${SCHEME}\shell\open\command" "" '"$INSTDIR\Vorelith.exe" "%1"'
  WriteRegStr HKCU "${UNINSTALL}" "DisplayName" "Vorelith"
  WriteRegStr HKCU "${UNINSTALL}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${UNINSTALL}" "DisplayIcon" "$INSTDIR\Vorelith.exe"
  WriteRegStr HKCU "${UNINSTALL}" "UninstallString" '"$INSTDIR\uninstall.exe"'
  WriteRegStr HKCU "${UNINSTALL}" "QuietUninstallString" '"$INSTDIR\uninstall.exe" /S'
  WriteRegDWORD HKCU "${UNINSTALL}" "NoModify" 1
  WriteRegDWORD HKCU "${UNINSTALL}" "NoRepair" 1
SectionEnd

; The person's data lie elsewhere, and stay.
Section un.Install
  !insertmacro CloseFirst
  RMDir /r "$INSTDIR\versions"
  RMDir /r "$INSTDIR\cache"
  Delete "$INSTDIR\current"
  Delete "$INSTDIR\refused"
  Delete "$INSTDIR\trial*"
  Delete "$INSTDIR\Vorelith.exe"
  Delete "$INSTDIR\uninstall.exe"
  RMDir "$INSTDIR"
  Delete "$SMPROGRAMS\Vorelith.lnk"
  DeleteRegKey HKCU "${SCHEME}"
  DeleteRegKey HKCU "${UNINSTALL}"
  DeleteRegValue HKCU "Software\Microsoft\Windows\CurrentVersion\Run" "Vorelith"
SectionEnd
