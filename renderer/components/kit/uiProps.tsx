import { Slot } from 'radix-ui'
import { cloneElement, type HTMLAttributes, type ReactElement, type Ref } from 'react'

type UiMarked = { 'data-ui'?: string }

function joinTokens(...texts: (string | undefined)[]): string {
  const tokens = texts.flatMap((text) => text?.split(' ') ?? [])
  return [...new Set(tokens)].filter(Boolean).join(' ')
}

/**
 * The caller's properties for a component's root element, marked with the component's own identifier
 * beside the caller's.
 */
export function mergeUiProps<P extends object>(props: P | undefined, id: string): P & { 'data-ui': string } {
  const own = (props as UiMarked | undefined)?.['data-ui']
  return { ...(props as P), 'data-ui': joinTokens(id, own) }
}

interface UiDataSlotProps {
  children: ReactElement<UiMarked>
  /** false: what the part says of the child is no news. */
  isDescribed?: boolean
}

/**
 * Stands between a part that renders as its child and that child, so that both keep their identifier:
 * a plain slot would let the child's replace the part's.
 */
export function UiDataSlot({ children, isDescribed = true, ...handed }: UiDataSlotProps) {
  const { 'data-ui': handedId, ...rest } = handed as HTMLAttributes<HTMLElement> &
    UiMarked & { ref?: Ref<HTMLElement> }
  if (!isDescribed) delete rest['aria-describedby']
  const id = joinTokens(children.props['data-ui'], handedId)
  return <Slot.Root {...rest}>{id ? cloneElement(children, { 'data-ui': id }) : children}</Slot.Root>
}
