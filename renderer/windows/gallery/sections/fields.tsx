import {
  Field,
  FieldContent,
  FieldDescription,
  FieldError,
  FieldLabel,
  FieldTitle,
  Input,
  Label,
  RadioGroup,
  RadioGroupItem,
  Slider,
  Switch,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const purposes = [
  ['chat', 'Conversation'],
  ['embedding', 'Search in documents'],
  ['image', 'Pictures'],
] as const

function Examples() {
  return (
    <>
      <Example title="Fields without a form" className="*:w-72 items-start">
        <Field>
          <FieldLabel htmlFor="field-name" required>
            Name
          </FieldLabel>
          <Input id="field-name" aria-describedby="field-name-help" defaultValue="Research" />
          <FieldDescription id="field-name-help">Shown in the list of assistants.</FieldDescription>
        </Field>
        <Field data-invalid>
          <FieldLabel htmlFor="field-url">Address</FieldLabel>
          <Input id="field-url" aria-invalid defaultValue="htp:/local" />
          <FieldError>This is no address.</FieldError>
        </Field>
        <Field orientation="horizontal">
          <FieldContent>
            <FieldTitle>Follow links</FieldTitle>
            <FieldDescription>Reads the pages that a page leads to.</FieldDescription>
          </FieldContent>
          <Switch aria-label="Follow links" defaultChecked />
        </Field>
      </Example>
      <Example title="Radio group" className="gap-8 items-start">
        <RadioGroup defaultValue="chat" aria-label="Purpose">
          {purposes.map(([value, name]) => (
            <Label key={value} className="font-normal">
              <RadioGroupItem value={value} />
              {name}
            </Label>
          ))}
        </RadioGroup>
        <RadioGroup defaultValue="a" aria-label="Small" disabled>
          <Label className="font-normal">
            <RadioGroupItem size="sm" value="a" />
            Small and disabled
          </Label>
        </RadioGroup>
      </Example>
      <Example title="Slider" className="*:w-60">
        <Slider aria-label="Volume" defaultValue={[40]} />
        <Slider aria-label="Range" defaultValue={[20, 70]} />
        <Slider aria-label="Small" size="sm" defaultValue={[60]} />
        <Slider aria-label="Disabled" defaultValue={[60]} disabled />
      </Example>
    </>
  )
}

export default { title: 'Fields, radios and sliders', group: 'Fields', Examples } satisfies GallerySection
