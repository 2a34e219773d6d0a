import { useState } from 'react'

import { DateTimePicker, TimeInput } from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

function Examples() {
  const [date, setDate] = useState('2026-03-14T09:30:00.000Z')
  const [none, setNone] = useState('')
  const [hours, setHours] = useState('7')
  return (
    <>
      <Example title="Date and time" note="Arrow keys walk the days, Page Up and Page Down the months.">
        <div data-shot="open">
          <DateTimePicker aria-label="Due" value={date} onChange={setDate} />
        </div>
        <DateTimePicker aria-label="Reminder" value={none} onChange={setNone} />
        <DateTimePicker aria-label="Disabled" value="" onChange={setNone} disabled />
      </Example>
      <Example title="One part of a time">
        <TimeInput label="Hours" value={hours} max={23} onChange={setHours} />
        <TimeInput label="Minutes" value={0} max={59} onChange={() => undefined} disabled />
      </Example>
    </>
  )
}

export default { title: 'Dates', group: 'Fields', Examples } satisfies GallerySection
