/** Options of the command line; other arguments are left to the code that knows them. */
interface StartOptions {
  /** Windows stay invisible and need no display. */
  headless: boolean
  /** Keeps the user data of this run in a folder of its own. */
  userDataDir?: string
  /** Opens the pages to developer tools on this port; 0 picks a free one. */
  debugPort?: number
}

/** Reads `--headless`, `--user-data-dir=DIR` and `--debug-port=PORT`. */
export function parseCommandLine(args: readonly string[]): StartOptions {
  const valueOf = (name: string): string | undefined =>
    args.findLast((argument) => argument.startsWith(`--${name}=`))?.slice(name.length + 3)
  const port = valueOf('debug-port')
  if (port !== undefined && !/^\d{1,5}$/.test(port)) throw new Error(`--debug-port=${port} is no port`)
  return {
    headless: args.includes('--headless'),
    userDataDir: valueOf('user-data-dir') || undefined,
    debugPort: port === undefined ? undefined : Number(port),
  }
}
