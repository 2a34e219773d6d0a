import { Field, FieldLabel, OptionSelect } from '@renderer/components/kit'

interface ChoiceProps {
  id: string
  label: string
  value: string
  options: readonly (readonly [value: string, label: string])[]
  onChange: (value: string) => void
}

export function Choice({ id, label, value, options, onChange }: ChoiceProps) {
  return (
    <Field className="w-auto">
      <FieldLabel htmlFor={id}>{label}</FieldLabel>
      <OptionSelect
        id={id}
        value={value}
        options={options.map(([each, name]) => ({ value: each, label: name }))}
        onValueChange={onChange}
      />
    </Field>
  )
}
