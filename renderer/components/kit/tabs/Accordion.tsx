import { ChevronDownIcon } from 'lucide-react'
import { Accordion as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

/** Sections that can be collapsed. */
export function Accordion(props: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root data-slot="accordion" {...mergeUiProps(props, 'part:accordion')} />
}

export function AccordionItem({ className, ...rest }: ComponentProps<typeof Primitive.Item>) {
  return (
    <Primitive.Item
      data-slot="accordion-item"
      className={cn('border-b border-border/60 first:border-t last:border-b-0', className)}
      {...mergeUiProps(rest, 'part:accordion-item')}
    />
  )
}

export function AccordionTrigger({ className, children, ...rest }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Header className="flex">
      <Primitive.Trigger
        data-slot="accordion-trigger"
        className={cn(
          'flex min-w-0 flex-1 items-center justify-between gap-4 py-4 text-left text-sm font-semibold text-foreground/90',
          'focus-visible:bg-accent/50 disabled:pointer-events-none disabled:opacity-50',
          '[&[data-state=open]>svg]:rotate-180',
          className,
        )}
        {...mergeUiProps(rest, 'part:accordion-trigger')}
      >
        {children}
        <ChevronDownIcon
          size={16}
          aria-hidden
          className="pointer-events-none shrink-0 text-foreground/60 transition-transform duration-200"
        />
      </Primitive.Trigger>
    </Primitive.Header>
  )
}

interface AccordionContentProps extends ComponentProps<typeof Primitive.Content> {
  /** Joins the classes of the element that clips; `className` those of the block inside. */
  contentClassName?: string
}

export function AccordionContent({ contentClassName, className, children, ...rest }: AccordionContentProps) {
  return (
    <Primitive.Content
      data-slot="accordion-content"
      className={cn(
        'overflow-hidden text-sm text-muted-foreground data-[state=closed]:animate-accordion-up data-[state=open]:animate-accordion-down',
        contentClassName,
      )}
      {...mergeUiProps(rest, 'part:accordion-content')}
    >
      <div className={cn('pt-2 pb-4', className)}>{children}</div>
    </Primitive.Content>
  )
}
