import { useTranslation } from 'react-i18next'

import { DateTimePicker, Field, FieldLabel, Input } from '@renderer/components/kit'

import { Choice } from './Choice'
import {
  changeKind,
  formatTime,
  isOver,
  neverComes,
  parseTime,
  type Schedule,
  SCHEDULE_KINDS,
} from './schedule'

interface ScheduleFieldsProps {
  schedule: Schedule
  isInvalid: boolean
  onChange: (schedule: Schedule) => void
}

const numbersBelow = (end: number) =>
  Array.from({ length: end }, (_, value) => [String(value), String(value).padStart(2, '0')] as const)
const HOURS = numbersBelow(24)
const MINUTES = numbersBelow(60)

export function ScheduleFields({ schedule, isInvalid, onChange }: ScheduleFieldsProps) {
  const { t } = useTranslation()
  const { kind, value, weekday } = schedule
  const set = (next: string) => onChange({ ...schedule, value: next })
  const kindLabel = t(`agent.tasks.schedule.kind.${kind}`)
  const fault = neverComes(schedule) ? 'agent.tasks.cron_invalid' : 'agent.tasks.schedule_invalid'
  const time = parseTime(value) ?? { hour: 9, minute: 0 }
  return (
    <div className="flex flex-wrap items-end gap-3">
      <Choice
        id="task-schedule"
        label={t('agent.tasks.schedule_label')}
        value={kind}
        options={SCHEDULE_KINDS.map((each) => [each, t(`agent.tasks.schedule.kind.${each}`)])}
        onChange={(next) => onChange(changeKind(schedule, next as Schedule['kind']))}
      />
      {kind === 'weekly' && (
        <Choice
          id="task-weekday"
          label={t('agent.tasks.weekday')}
          value={weekday}
          options={['0', '1', '2', '3', '4', '5', '6'].map((day) => [
            day,
            t(`agent.tasks.schedule.weekday.${day}`),
          ])}
          onChange={(next) => onChange({ ...schedule, weekday: next })}
        />
      )}
      {(kind === 'daily' || kind === 'weekdays' || kind === 'weekly') && (
        <div role="group" aria-label={t('agent.tasks.schedule.time')} className="flex items-end gap-2">
          <Choice
            id="task-hour"
            label={t('agent.tasks.schedule.hour')}
            value={String(time.hour)}
            options={HOURS}
            onChange={(hour) => set(formatTime(Number(hour), time.minute))}
          />
          <Choice
            id="task-minute"
            label={t('agent.tasks.schedule.minute')}
            value={String(time.minute)}
            options={MINUTES}
            onChange={(minute) => set(formatTime(time.hour, Number(minute)))}
          />
        </div>
      )}
      {kind === 'once' && <DateTimePicker value={value} aria-label={kindLabel} onChange={set} />}
      {(kind === 'interval' || kind === 'cron') && (
        <Field className="w-56">
          <FieldLabel htmlFor="task-schedule-value">
            {kind === 'interval' ? t('agent.tasks.minutes') : kindLabel}
          </FieldLabel>
          <Input
            id="task-schedule-value"
            value={value}
            aria-invalid={isInvalid}
            placeholder={kind === 'cron' ? '0 9 * * 1-5' : undefined}
            onChange={(event) => set(event.target.value)}
          />
        </Field>
      )}
      {(isInvalid || isOver(schedule)) && (
        <p role="alert" className="w-full text-sm text-destructive">
          {t(isInvalid ? fault : 'agent.tasks.schedule_over')}
        </p>
      )}
    </div>
  )
}
