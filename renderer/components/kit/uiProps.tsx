import { Slot } from 'radix-ui'
import { cloneElement, type HTMLAttributes, type ReactElement, type Ref } from 'react'

type UiMarked = { 'data-ui'?: string }

function joinTokens(...texts: (string | undefined)[]): string {
  const tokens = texts.flatMap((text) => text?.split(' ') ?? [])
  return [...new Set(tokens)].filter(Boolean).join(' ')
}

/**
 * The caller's props for the root element of a component, with the component's own `data-ui` identifier added to the
 * caller's.
 */
export function mergeUiProps<P extends object>(props: P | undefined, id: string): P & { 'data-ui': string } {
  const own = (props as UiMarked | undefined)?.['data-ui']
  return { ...(props as P), 'data-ui': joinTokens(id, own) }
}

interface UiDataSlotProps {
  children: ReactElement<UiMarked>
  /** false removes `aria-describedby`, for a description that only repeats the name. */
  isDescribed?: boolean
}

/**
 * Slot between a component with `asChild` and its child, which joins their `data-ui` identifiers: with a plain slot
 * that of the child would replace the other.
 */
export function UiDataSlot({ children, isDescribed = true, ...handed }: UiDataSlotProps) {
  const { 'data-ui': handedId, ...rest } = handed as HTMLAttributes<HTMLElement> &
    UiMarked & { ref?: Ref<HTMLElement> }
  if (!isDescribed) delete rest['aria-describedby']
  const id = joinTokens(children.props['data-ui'], handedId)
  return <Slot.Root {...rest}>{id ? cloneElement(children, { 'data-ui': id }) : children}</Slot.Root>
}
