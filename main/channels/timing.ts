/** How long channels wait for what. Tests shorten it. */
export const timing = {
  /** So long must a chat be quiet before its messages are answered together. */
  batchMs: 8000,
  /** Platforms forget after a few seconds that somebody is typing. */
  typingMs: 4000,
  /** Between the attempts to connect, and the last one for ever. */
  reconnectMs: [1000, 2000, 5000, 10_000, 30_000, 60_000],
  /** A connection that has lasted so long was a good one: the next attempt comes soon again. */
  stableAfterMs: 60_000,
  /** At most, before a platform that has refused a greeting is greeted again on the same line. */
  greetAgainMs: 5000,
  /** Between the messages of one long answer. */
  betweenPiecesMs: 100,
  /** Between two looks whether somebody has scanned a code. */
  scanPollMs: 2000,
  /** So long after a question for news does silence mean that a platform takes the key. */
  acceptedMs: 2000,
  /** Between two looks at a session that is at work for somebody else. */
  busyMs: 500,
  /** What is said after a pause is gathered for a moment before it is shown. */
  gatherMs: 300,
}
