import { isTooDeep } from '@shared/markdown/mathElements'
import { typeset } from '@shared/markdown/typeset'

/** A formula in its parts, for whoever writes it in another way. Undefined for what is none. */
export function readFormula(tex: string, displayMode: boolean): Element | undefined {
  const markup = typeset(tex, { output: 'mathml', displayMode })
  if (!markup || isTooDeep(markup)) return undefined
  // As HTML, what follows a space within a sign would belong to that space.
  const read = new DOMParser().parseFromString(markup, 'text/xml')
  // There is nothing where it has signs that no XML may have.
  return read.querySelector('semantics > :first-child') ?? undefined
}
