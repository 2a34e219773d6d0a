import { CircleQuestionMarkIcon } from 'lucide-react'
import type { ComponentProps } from 'react'

import { Button } from '../../../kit'

/** Opens an explanation. */
export function HelpIconButton(props: ComponentProps<typeof Button>) {
  return (
    <Button variant="ghost" size="icon-sm" className="size-6 rounded-full" {...props}>
      <CircleQuestionMarkIcon aria-hidden className="size-3.5" />
    </Button>
  )
}
