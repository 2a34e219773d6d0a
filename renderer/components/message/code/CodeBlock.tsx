export interface CodeBlockProps {
  /** Names the block when a new version is written back. */
  id?: string
  code: string
  language?: string
}

export function CodeBlock({ code }: CodeBlockProps) {
  return <pre>{code}</pre>
}
