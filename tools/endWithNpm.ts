/**
 * Whoever ends npm means the program. But many systems have a shell between the two, and npm ends only that: we would
 * go on without anybody knowing.
 */
export function endWithNpm(): void {
  const isFromNpm = 'npm_lifecycle_event' in process.env
  // A program that starts anew comes along here again, then without npm.
  delete process.env['npm_lifecycle_event']
  if (!isFromNpm) return
  const parent = process.ppid
  const watch = setInterval(() => {
    if (process.ppid === parent) return
    clearInterval(watch)
    process.kill(process.pid, 'SIGTERM')
  }, 500)
  watch.unref()
}
