import type { ReactNode } from 'react'

interface StepHeadingProps {
  icon?: ReactNode
  title: string
  children?: ReactNode
}

/** What a step asks for. */
export function StepHeading({ icon, title, children }: StepHeadingProps) {
  return (
    <header className="mb-6 flex flex-col gap-1.5">
      {icon && <div className="mb-2">{icon}</div>}
      <h1 className="text-2xl font-semibold tracking-tight text-balance">{title}</h1>
      {children && <p className="text-base text-pretty text-muted-foreground">{children}</p>}
    </header>
  )
}
