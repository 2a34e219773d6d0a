import { type ComponentProps, type ReactNode, useId } from 'react'

import { cn, Scrollbar } from '@renderer/components/kit'

import {
  settingsContentHeaderClassName,
  settingsContentHeaderTitleClassName,
  settingsContentScrollClassName,
} from './settingsClassNames'

/**
 * What the settings pages are built of: groups in frames, one line a setting, a fault said where it is.
 *
 *     <SettingsContentColumn title="Appearance">
 *       <SettingGroup title="Text">
 *         <SettingRow label="Font" error={missingFont}>
 *           {(field) => <Switch {...field} checked={isOn} onCheckedChange={setIsOn} />}
 *         </SettingRow>
 *       </SettingGroup>
 *     </SettingsContentColumn>
 */

interface SettingsContentProps {
  title?: ReactNode
  /** Stand beside the title. */
  actions?: ReactNode
  className?: string
  /** Of the part that holds the children. */
  innerClassName?: string
  children: ReactNode
}

/** A page that scrolls, as wide as lines are good to read, or as there is room for charts and tables. */
export function SettingsContentColumn({
  className,
  innerClassName,
  isWide = false,
  children,
  ...head
}: SettingsContentProps & { isWide?: boolean }) {
  return (
    <Scrollbar data-ui="settings.content-column" className={cn(settingsContentScrollClassName, className)}>
      <div
        className={cn(
          'mx-auto w-full px-6 pt-1.5 pb-16 @max-xl/settings:px-3',
          isWide ? 'max-w-320' : 'max-w-180',
        )}
      >
        <PageTitle {...head} className={isWide ? 'px-0' : undefined} />
        <div className={cn('flex flex-col gap-7', innerClassName)}>{children}</div>
      </div>
    </Scrollbar>
  )
}

function PageTitle({
  title,
  actions,
  className,
}: Pick<SettingsContentProps, 'title' | 'actions' | 'className'>) {
  if (!title && !actions) return null
  return (
    <header className={cn(settingsContentHeaderClassName, className)}>
      <h1 className={settingsContentHeaderTitleClassName}>{title}</h1>
      {actions}
    </header>
  )
}

interface SettingGroupProps extends Omit<ComponentProps<'section'>, 'title'> {
  title?: ReactNode
}

/** Rows in one frame, with lines between them. */
export function SettingGroup({ title, className, children, ...rest }: SettingGroupProps) {
  const id = useId()
  return (
    <section
      data-ui="settings.group"
      aria-labelledby={title ? id : undefined}
      className="flex flex-col gap-2.5"
      {...rest}
    >
      {title && <SettingTitle id={id}>{title}</SettingTitle>}
      <div className={cn('flex flex-col divide-y rounded-xl border bg-card', className)}>{children}</div>
    </section>
  )
}

export function SettingTitle({ className, ...rest }: ComponentProps<'h2'>) {
  return <h2 className={cn('px-4 text-xs text-muted-foreground', className)} {...rest} />
}

/** What ties a control to the words of its row. */
interface SettingField {
  id: string
  'aria-labelledby': string
  'aria-describedby': string | undefined
}

interface SettingRowProps extends Omit<ComponentProps<'div'>, 'children'> {
  /** Without one the children have the whole row. */
  label?: ReactNode
  /** What the setting does, where its name doesn't say it. */
  help?: ReactNode
  /** What is wrong with it, and what helps. */
  error?: ReactNode
  /** A control takes the properties given; a button that says what it does needs none. */
  children?: ReactNode | ((field: SettingField) => ReactNode)
}

/** One setting: its name at the left, its control at the right. */
export function SettingRow({ label, help, error, className, children, ...rest }: SettingRowProps) {
  const id = useId()
  const field = {
    id,
    'aria-labelledby': `${id}-label`,
    'aria-describedby': help || error ? `${id}-words` : undefined,
  }
  const isLabel = typeof children === 'function'
  return (
    <div
      data-ui="settings.row"
      // Of several buttons "Install" one hears which.
      {...(label && children && !isLabel && { role: 'group', 'aria-labelledby': field['aria-labelledby'] })}
      className={cn('flex min-h-12 flex-wrap items-center justify-end gap-x-6 gap-y-2 px-4 py-2', className)}
      {...rest}
    >
      {label && (
        <div className="flex min-w-0 grow basis-32 flex-col gap-0.5">
          <SettingRowTitle id={field['aria-labelledby']} htmlFor={isLabel ? id : undefined}>
            {label}
          </SettingRowTitle>
          {(help || error) && (
            <div id={`${id}-words`}>
              {help && <SettingHelpText>{help}</SettingHelpText>}
              {error && (
                <SettingHelpText role="alert" className="text-destructive">
                  {error}
                </SettingHelpText>
              )}
            </div>
          )}
        </div>
      )}
      {isLabel ? children(field) : children}
    </div>
  )
}

export function SettingRowTitle({ className, ...rest }: ComponentProps<'label'>) {
  return <label className={cn('w-fit text-sm', className)} {...rest} />
}

export function SettingHelpText({ className, ...rest }: ComponentProps<'p'>) {
  return <p className={cn('text-xs text-pretty text-muted-foreground', className)} {...rest} />
}

/** Help that belongs to the rows above it. */
export function SettingHelpTextRow({ className, ...rest }: ComponentProps<'p'>) {
  return <SettingHelpText className={cn('px-4 py-2.5', className)} {...rest} />
}

/** Opens in the system's browser. */
export function SettingHelpLink({ className, ...rest }: ComponentProps<'a'>) {
  return (
    <a
      target="_blank"
      rel="noreferrer"
      className={cn('text-link underline-offset-2 hover:underline', className)}
      {...rest}
    />
  )
}
