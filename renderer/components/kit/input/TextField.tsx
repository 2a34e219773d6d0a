import {
  type ChangeEvent,
  type ComponentProps,
  useCallback,
  useLayoutEffect,
  useReducer,
  useRef,
} from 'react'

import { attachRef } from '../attachRef'

type Value = ComponentProps<'input'>['value']

/** Their values are no words of a person, and the browser has rules of its own for them. */
const OTHER_TYPES = /^(?:number|range|date|month|week|time|datetime-local|color|checkbox|radio|file|hidden)$/

/**
 * An input whose text stands nowhere in the document. React would write it into the attribute "value", which styles can
 * read: those of a theme from the web would then see each letter of a key that is typed, and tell their maker.
 */
export const TextField = (props: ComponentProps<'input'>) =>
  OTHER_TYPES.test(props.type ?? '') ? <input {...props} /> : <UnwrittenInput {...props} />

function UnwrittenInput({
  value,
  defaultValue,
  ref,
  onChange,
  onFocus,
  onCompositionEnd,
  ...rest
}: ComponentProps<'input'>) {
  const isNumeric = rest.inputMode === 'numeric'
  const own = useRef<HTMLInputElement>(null)
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const attach = useCallback(
    (element: HTMLInputElement) => {
      // Whoever gets it may select its text at once.
      if (own.current !== element) write(element, value ?? defaultValue)
      own.current = element
      return attachRef(ref, element)
    },
    // The first text alone counts here.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
    [ref],
  )
  useLayoutEffect(() => {
    if (value !== undefined) write(own.current!, value)
  })
  const tell = (event: ChangeEvent<HTMLInputElement>) => {
    if (isNumeric) write(event.currentTarget, toPlainDigits(event.currentTarget.value))
    onChange?.(event)
    // Also when the caller has kept the change out, and so draws nothing.
    redraw()
  }
  return (
    <input
      {...rest}
      ref={attach}
      onFocus={(event) => {
        // The browser may give it the focus before anybody has its element.
        if (!own.current) write(event.currentTarget, value ?? defaultValue)
        onFocus?.(event)
      }}
      onChange={(event) => {
        // Wide digits are none to whoever reads the field, and can only be exchanged when the input method is done.
        if (!isNumeric || !(event.nativeEvent as InputEvent).isComposing) tell(event)
      }}
      onCompositionEnd={(event) => {
        onCompositionEnd?.(event)
        if (isNumeric) tell(event as unknown as ChangeEvent<HTMLInputElement>)
      }}
    />
  )
}

function write(element: HTMLInputElement, value: Value): void {
  const text = String(value ?? '')
  if (element.value !== text) element.value = text
}

/** Japanese input methods write ８０８０. */
const toPlainDigits = (text: string): string =>
  text.replaceAll(/[０-９]/g, (digit) => String.fromCharCode(digit.charCodeAt(0) - 0xfee0))
