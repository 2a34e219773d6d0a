import { Truncated } from './Truncated'

/** What a tool answered, as it is. */
export const PlainOutput = ({ output }: { output: unknown }) => (
  <div className="text-xs wrap-anywhere whitespace-pre-wrap text-muted-foreground select-text">
    <Truncated output={output}>{(text) => text}</Truncated>
  </div>
)
