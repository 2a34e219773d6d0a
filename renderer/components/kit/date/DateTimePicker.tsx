import { CalendarIcon, XIcon } from 'lucide-react'
import { lazy, Suspense, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { formatMoment, labelled, nameDateField } from '@renderer/i18n/formats'

import { Button } from '../button/Button'
import { cn } from '../classes'
import { Popover, PopoverContent, PopoverTrigger } from '../popover/Popover'
import { selectTriggerClasses } from '../select/Select'
import { TimeInput } from './calendarParts'

const Calendar = lazy(() => import('./Calendar'))

interface DateTimePickerProps {
  /** A date and time as ISO text; "" for none. */
  value: string
  onChange: (value: string) => void
  disabled?: boolean
  'aria-label'?: string
}

function nextFullHour(): Date {
  const date = new Date()
  date.setHours(date.getHours() + 1, 0, 0, 0)
  return date
}

/**
 * Parses an hour or minute while it is typed: its last two digits, or the last one if two are too many. "23" and then
 * "1" is 1, since 31 is no hour.
 */
function readTimePart(text: string, max: number): number {
  const digits = text.replace(/\D/g, '')
  const twoDigits = Number(digits.slice(-2))
  return twoDigits <= max ? twoDigits : Number(digits.slice(-1))
}

export function DateTimePicker({
  value,
  onChange,
  disabled = false,
  'aria-label': label,
}: DateTimePickerProps) {
  const { t } = useTranslation()
  const [open, setOpen] = useState(false)
  const parsed = value ? new Date(value) : null
  const chosen = parsed && !Number.isNaN(parsed.getTime()) ? parsed : null

  const change = (edit: (date: Date) => void) => {
    const date = new Date(chosen ?? nextFullHour())
    edit(date)
    onChange(date.toISOString())
  }
  const time = chosen ?? nextFullHour()
  const text = chosen ? formatMoment(chosen) : t('common.select')

  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        data-ui="ui.date-time-picker"
        aria-label={label && labelled(label, text)}
        disabled={disabled}
        className={selectTriggerClasses(
          'default',
          disabled ? 'disabled' : 'default',
          'min-w-56 justify-start',
        )}
      >
        <CalendarIcon size={16} aria-hidden className="shrink-0 text-icon" />
        <span className={cn('truncate', !chosen && 'text-muted-foreground')}>{text}</span>
      </PopoverTrigger>
      <PopoverContent
        aria-label={label}
        align="start"
        className="w-auto p-3"
        // The calendar focuses itself once it has loaded.
        onOpenAutoFocus={(event) => event.preventDefault()}
      >
        <Suspense fallback={<div aria-busy className="h-[19.5rem] w-[15.75rem]" />}>
          <Calendar
            selected={chosen ?? undefined}
            onSelect={(day) =>
              change((date) => date.setFullYear(day.getFullYear(), day.getMonth(), day.getDate()))
            }
          />
        </Suspense>
        <form
          className="mt-2 flex items-center gap-1 border-t pt-3"
          onSubmit={(event) => {
            event.preventDefault()
            event.stopPropagation() // React passes the event through the portal, to a form around the field.
            setOpen(false)
          }}
        >
          <TimeInput
            label={nameDateField('hour')}
            value={time.getHours()}
            max={23}
            onChange={(text) => change((date) => date.setHours(readTimePart(text, 23)))}
          />
          <span aria-hidden>:</span>
          <TimeInput
            label={nameDateField('minute')}
            value={time.getMinutes()}
            max={59}
            onChange={(text) => change((date) => date.setMinutes(readTimePart(text, 59)))}
          />
          <button type="submit" hidden />
          {chosen && (
            <Button type="button" variant="ghost" size="sm" className="ml-auto" onClick={() => onChange('')}>
              <XIcon aria-hidden />
              {t('common.clear')}
            </Button>
          )}
        </form>
      </PopoverContent>
    </Popover>
  )
}
