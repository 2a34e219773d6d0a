import { type ReactNode, useId } from 'react'

interface RequestFrameProps {
  title: string
  children: ReactNode
  'data-ui': string
}

/** What stands in the composer's place, as wide as the messages above it. */
export function RequestFrame({ title, children, ...rest }: RequestFrameProps) {
  const titleId = useId()
  return (
    <div className="overflow-hidden [scrollbar-gutter:stable_both-edges]">
      <div className="mx-auto w-full max-w-[800px] px-6 pb-5 max-sm:px-3">
        <section
          {...rest}
          aria-labelledby={titleId}
          className="flex flex-col gap-2 rounded-2xl border border-input bg-field p-2 shadow-md"
        >
          {/* Whoever doesn't see it come hears of it. */}
          <div role="alert" className="px-3 pt-1.5 text-xs text-muted-foreground">
            <h4 id={titleId}>{title}</h4>
          </div>
          {children}
        </section>
      </div>
    </div>
  )
}
