/**
 * Imported before anything else: whoever ends a program that is only just starting gets code 0 and finds nothing
 * left behind, the lock included. As soon as the program listens itself it has the say: it may have more to put in
 * order. A launcher and the program that it becomes may both import this; the launcher's wants no types stripped.
 */
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  const isLast = () => process.listenerCount(signal) === 1
  if (process.listenerCount(signal) === 0) process.on(signal, () => isLast() && process.exit())
}
