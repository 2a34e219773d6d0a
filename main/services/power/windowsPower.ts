import { powerShellProgram } from '@runtime/desktop/windowsProgram'

import { PROGRAM_NAME } from '../../core/program'
import type { PowerSignal, PowerSystem } from './PowerSystem'
import { ask, runBeside } from './systemProgram'

/** Windows tells its windows alone, so PowerShell keeps an invisible one for us. */
export const windowsPower: PowerSystem = {
  watch: (listener) =>
    runBeside(...powerShell(WATCH), { onLine: (line) => listener(line.trim() as PowerSignal) }),
  isOnBattery: async () => {
    const answer = await ask(...powerShell(READ_SOURCE))
    return answer === undefined ? undefined : answer.trim() === 'Offline'
  },
  getIdleTime: async () => {
    const answer = await ask(...powerShell(READ_IDLE_TIME))
    return answer === undefined ? undefined : Number(answer) / 1000
  },
  preventSleep: (onFailure) => runBeside(...powerShell(PREVENT_SLEEP), { onFailure }),
}

/** In plain text: virus scanners distrust encoded commands. */
function powerShell(script: string): [program: string, args: string[]] {
  const program = powerShellProgram()
  return [program, ['-NoProfile', '-NonInteractive', '-InputFormat', 'None', '-Command', script]]
}

const READ_SOURCE = `
Add-Type -AssemblyName System.Windows.Forms
[System.Windows.Forms.SystemInformation]::PowerStatus.PowerLineStatus`

// PowerShell takes every warning of the compiler for a failure unless it is told to ignore them.
const READ_IDLE_TIME = `
Add-Type -IgnoreWarnings @'
using System;
using System.Runtime.InteropServices;
public static class Input {
  public struct Last { public uint size; public uint time; }
  [DllImport("user32.dll")] static extern bool GetLastInputInfo(ref Last last);
  public static uint IdleTime() {
    Last last = new Last();
    last.size = (uint)Marshal.SizeOf(last);
    GetLastInputInfo(ref last);
    return (uint)Environment.TickCount - last.time;
  }
}
'@
[Input]::IdleTime()`

/** 0x80000001: the system is needed until further notice, which ends with the process. */
const PREVENT_SLEEP = `
Add-Type -IgnoreWarnings -Namespace System -Name Power -MemberDefinition \`
  '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint state);'
[void][System.Power]::SetThreadExecutionState([uint32]'0x80000001')
[void][Console]::In.ReadToEnd()`

/** Answers a shutdown with "not yet" and shows the reason, until our end of its input closes. */
const WATCH = `
Add-Type -AssemblyName System.Windows.Forms
Add-Type -IgnoreWarnings -ReferencedAssemblies System.Windows.Forms, System.Drawing @'
using System;
using System.Runtime.InteropServices;
using System.Threading;
using System.Windows.Forms;
public class Watcher : Form {
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  static extern bool ShutdownBlockReasonCreate(IntPtr window, string reason);
  [DllImport("wtsapi32.dll")] static extern bool WTSRegisterSessionNotification(IntPtr window, int flags);
  [DllImport("user32.dll")] static extern IntPtr RegisterSuspendResumeNotification(IntPtr window, int flags);

  protected override void SetVisibleCore(bool visible) {
    if (!IsHandleCreated) {
      CreateHandle();
      WTSRegisterSessionNotification(Handle, 0);
      // Laptops that stay half awake in their sleep tell nobody who has not asked.
      RegisterSuspendResumeNotification(Handle, 0);
      new Thread(() => { Console.In.ReadToEnd(); Environment.Exit(0); }) { IsBackground = true }.Start();
    }
    base.SetVisibleCore(false);
  }

  static void Tell(string signal) { Console.WriteLine(signal); Console.Out.Flush(); }

  protected override void WndProc(ref Message message) {
    long what = message.WParam.ToInt64();
    if (message.Msg == 0x11) { // The session is about to end.
      ShutdownBlockReasonCreate(Handle, "${PROGRAM_NAME} is finishing background work");
      Tell("shutdown");
      message.Result = IntPtr.Zero;
      return;
    }
    if (message.Msg == 0x218) { // Power
      if (what == 4) Tell("suspend");
      if (what == 0x12) Tell("resume");
      if (what == 10) {
        Tell(SystemInformation.PowerStatus.PowerLineStatus == PowerLineStatus.Offline ? "on-battery" : "on-ac");
      }
    }
    if (message.Msg == 0x2B1) { // Session
      if (what == 7) Tell("lock-screen");
      if (what == 8) Tell("unlock-screen");
    }
    base.WndProc(ref message);
  }
}
'@
[System.Windows.Forms.Application]::Run((New-Object Watcher))`
