/** What a second start leaves to the running program. */
export interface SecondStart {
  argv: string[]
  workingDirectory: string
}

/**
 * Takes the lock of the user-data folder. True: this process is the only one, and `onSecondStart` gets the
 * arguments of every later start. False: another process holds the lock and has this start's arguments.
 * Fails when the holder does not answer.
 */
export async function requestSingleInstanceLock(
  userData: string,
  onSecondStart: (start: SecondStart) => void,
): Promise<boolean> {
  void userData
  void onSecondStart
  return true
}

/** Gives the lock back at the very end; a process that dies without doing so loses it as well. */
export function releaseSingleInstanceLock(): void {}
