import { CheckIcon, LoaderIcon, XIcon } from 'lucide-react'
import type { ReactNode } from 'react'

import { Button, cn } from '@renderer/components/kit'
import { formatPercent } from '@renderer/i18n/formats'

export function Waiting({ label }: { label: string }) {
  return (
    <div role="status" className="flex flex-col items-center gap-4">
      <LoaderIcon aria-hidden size={28} strokeWidth={1.75} className="animate-spin text-icon" />
      <p>{label}</p>
    </div>
  )
}

interface CopyingProps {
  label: string
  /** Both in bytes. */
  copied: number
  total: number
}

export function Copying({ label, copied, total }: CopyingProps) {
  const percent = total > 0 ? Math.min(100, Math.max(0, Math.round((copied / total) * 100))) : undefined
  return (
    <div data-ui="user-data-relocation.copying" className="flex w-full max-w-[360px] flex-col gap-3">
      <p className="text-center">{label}</p>
      <div
        role="progressbar"
        aria-label={label}
        aria-valuenow={percent}
        className="h-1.5 overflow-hidden rounded-full bg-secondary"
      >
        <div
          className={cn(
            'h-full rounded-full bg-primary',
            percent === undefined ? 'w-1/3 animate-pulse' : 'transition-[width] duration-200',
          )}
          style={percent === undefined ? undefined : { width: `${percent}%` }}
        />
      </div>
      <p className="h-5 text-center text-muted-foreground tabular-nums">
        {percent !== undefined && formatPercent(percent / 100)}
      </p>
    </div>
  )
}

interface EndProps {
  title: string
  description: string
  buttonLabel: string
  onRestart: () => void
}

export function Completion(props: EndProps) {
  return <End {...props} icon={<CheckIcon />} iconClassName="bg-success/12 text-success" />
}

export function Failure({ error, ...props }: EndProps & { error?: string }) {
  return (
    <End {...props} icon={<XIcon />} iconClassName="bg-destructive/12 text-destructive">
      {error && (
        <p className="max-h-20 w-full overflow-y-auto rounded-lg bg-muted px-3 py-2 text-xs wrap-anywhere text-muted-foreground select-text">
          {error}
        </p>
      )}
    </End>
  )
}

interface EndFrameProps extends EndProps {
  icon: ReactNode
  iconClassName: string
  children?: ReactNode
}

function End({ title, description, buttonLabel, onRestart, icon, iconClassName, children }: EndFrameProps) {
  return (
    <div role="status" className="flex w-full flex-col items-center gap-4 text-center">
      <div
        aria-hidden
        className={cn('grid size-11 place-items-center rounded-full [&_svg]:size-5.5', iconClassName)}
      >
        {icon}
      </div>
      <div className="flex flex-col gap-1">
        <h2 className="text-base font-semibold">{title}</h2>
        <p className="text-balance text-muted-foreground">{description}</p>
      </div>
      {children}
      <Button autoFocus onClick={onRestart}>
        {buttonLabel}
      </Button>
    </div>
  )
}

interface PathsProps {
  fromLabel: string
  toLabel: string
  from: string
  to: string
}

export function Paths({ fromLabel, toLabel, from, to }: PathsProps) {
  return (
    <dl className="grid shrink-0 grid-cols-[auto_1fr] gap-x-3 gap-y-1.5 border-t pt-4 text-xs">
      {[
        [fromLabel, from],
        [toLabel, to],
      ].map(([label, folder]) => (
        <div key={label} className="contents">
          <dt className="text-muted-foreground">{label}</dt>
          <dd className="line-clamp-2 wrap-anywhere select-text" title={folder}>
            {folder}
          </dd>
        </div>
      ))}
    </dl>
  )
}
