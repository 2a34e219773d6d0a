import { useState } from 'react'
import { DayPicker } from 'react-day-picker'
import { useTranslation } from 'react-i18next'

import { getDateLocale } from '@renderer/i18n/dateLocale'
import { nameDateField } from '@renderer/i18n/formats'

import { cn } from '../classes'
import { getLocaleFirstDayOfWeek } from '../time'
import { CalendarChevron, CalendarDropdown } from './calendarParts'

interface CalendarProps {
  selected: Date | undefined
  onSelect: (day: Date) => void
}

const YEARS_AROUND = 10

/** Month view of the date picker, loaded when a picker is first opened. */
export default function Calendar({ selected, onSelect }: CalendarProps) {
  const { t } = useTranslation()
  const write = (options: Intl.DateTimeFormatOptions) => {
    const format = new Intl.DateTimeFormat(getDateLocale(), options)
    return (date: Date) => format.format(date)
  }
  const [thisYear] = useState(() => new Date().getFullYear())
  const shownYear = selected?.getFullYear() ?? thisYear
  const arrow =
    'flex size-8 items-center justify-center rounded-lg text-icon transition-colors hover:bg-accent hover:text-foreground aria-disabled:pointer-events-none'

  return (
    <DayPicker
      mode="single"
      required
      autoFocus
      showOutsideDays
      fixedWeeks
      captionLayout="dropdown"
      navLayout="around"
      weekStartsOn={getLocaleFirstDayOfWeek(getDateLocale()) as 0 | 1 | 2 | 3 | 4 | 5 | 6}
      defaultMonth={selected}
      startMonth={new Date(Math.min(thisYear, shownYear) - YEARS_AROUND, 0)}
      endMonth={new Date(Math.max(thisYear, shownYear) + YEARS_AROUND, 11)}
      selected={selected}
      onSelect={onSelect}
      components={{ Dropdown: CalendarDropdown, Chevron: CalendarChevron }}
      formatters={{
        formatCaption: write({ month: 'long', year: 'numeric' }),
        formatMonthDropdown: write({ month: 'long' }),
        // Portuguese has no short weekday names: "segunda" would run into "terça".
        formatWeekdayName: (day) => write({ weekday: 'short' })(day).replace(/^(\p{L}{3})\p{L}+$/u, '$1'),
      }}
      labels={{
        labelPrevious: () => t('common.previous'),
        labelNext: () => t('common.next'),
        labelMonthDropdown: () => nameDateField('month'),
        labelYearDropdown: () => nameDateField('year'),
        labelGrid: write({ month: 'long', year: 'numeric' }),
        labelWeekday: write({ weekday: 'long' }),
        labelDayButton: write({ dateStyle: 'full' }),
      }}
      classNames={{
        month: 'grid grid-cols-[2rem_1fr_2rem] items-center gap-x-1 gap-y-3',
        month_caption: 'min-w-0',
        dropdowns: 'flex min-w-0 gap-1',
        button_previous: arrow,
        button_next: arrow,
        month_grid: 'col-span-3 w-full border-collapse',
        weekday: 'h-7 w-9 text-xs font-normal text-muted-foreground',
        day: 'p-0 text-center',
        day_button: cn(
          'size-9 rounded-lg text-sm tabular-nums transition-colors hover:bg-accent',
          'in-data-outside:text-foreground-tertiary in-data-today:font-bold in-data-today:text-primary',
          'in-data-selected:bg-primary in-data-selected:text-primary-foreground! in-data-selected:hover:bg-primary-hover',
        ),
      }}
    />
  )
}
