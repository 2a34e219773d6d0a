const EXTERNAL_TEXT =
  /^\[SECURITY NOTICE: [^\n]*\]\n(?:\[WARNING: [^\n]*\]\n)?<<<EXTERNAL_UNTRUSTED_CONTENT boundary="(\w+)">>>\n([^]*)\n<<<END_EXTERNAL_UNTRUSTED_CONTENT boundary="\1">>>$/

/** Text of a message from a chat platform, without the security warnings around it that are meant for the agent. */
export const withoutExternalMarks = (text: string): string =>
  text.startsWith('[SECURITY NOTICE: ') ? (EXTERNAL_TEXT.exec(text)?.[2] ?? text) : text
