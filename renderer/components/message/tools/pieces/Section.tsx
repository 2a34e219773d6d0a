import type { ReactNode } from 'react'

interface SectionProps {
  title?: ReactNode
  children: ReactNode
  'data-ui'?: string
}

/** A part of what a call has to show, under a small title. */
export const Section = ({ title, children, ...rest }: SectionProps) => (
  <section {...rest} className="min-w-0">
    {title && <h5 className="mb-1 text-xs text-foreground-tertiary">{title}</h5>}
    {children}
  </section>
)

export const Sections = ({ children, ...rest }: Omit<SectionProps, 'title'>) => (
  <div {...rest} className="flex min-w-0 flex-col gap-2.5">
    {children}
  </div>
)
