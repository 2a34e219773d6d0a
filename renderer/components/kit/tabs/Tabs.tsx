import { cva } from 'class-variance-authority'
import { Tabs as Primitive } from 'radix-ui'
import { type ComponentProps, createContext, useContext } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

interface TabsLook {
  variant: 'default' | 'line' | 'underline' | 'workflow'
  orientation: 'horizontal' | 'vertical'
}

const TabsContext = createContext<TabsLook>({ variant: 'default', orientation: 'horizontal' })

const tabsListVariants = cva('inline-flex items-center justify-center', {
  variants: {
    variant: {
      default: 'h-9 w-fit rounded-[10px] bg-secondary p-0.5 text-muted-foreground',
      line: 'justify-start gap-4 bg-transparent',
      underline: 'justify-start bg-transparent',
      workflow: 'justify-start gap-3 bg-transparent',
    },
    orientation: { horizontal: 'flex-row', vertical: 'h-fit flex-col' },
  },
  compoundVariants: [
    { variant: 'default', orientation: 'vertical', className: 'h-fit w-fit flex-col items-stretch' },
    { variant: 'line', orientation: 'vertical', className: 'items-stretch gap-1 *:w-full' },
  ],
})

const tabsTriggerVariants = cva(
  [
    'relative inline-flex items-center justify-center gap-1.5 text-sm font-medium whitespace-nowrap text-muted-foreground',
    'transition-colors select-none hover:text-foreground data-[state=active]:text-foreground',
    'disabled:pointer-events-none disabled:opacity-50',
    '[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg[width="24"]:not([class*="size-"])]:size-4',
  ],
  {
    variants: {
      variant: {
        default: 'h-8 rounded-lg px-3 data-[state=active]:bg-segment data-[state=active]:shadow-md',
        line: 'after:absolute after:bg-primary after:opacity-0 data-[state=active]:after:opacity-100',
        underline:
          'h-9 border-b border-border px-3 after:absolute after:inset-x-0 after:-bottom-px after:h-0.5 after:bg-primary after:opacity-0 data-[state=active]:after:opacity-100',
        workflow:
          'h-8 rounded-full border px-3 data-[state=active]:border-primary data-[state=active]:bg-selected data-[state=active]:text-primary',
      },
      orientation: { horizontal: '', vertical: '' },
    },
    compoundVariants: [
      { variant: 'default', orientation: 'vertical', className: 'justify-start' },
      {
        variant: 'line',
        orientation: 'horizontal',
        className: 'h-8 after:inset-x-0 after:bottom-0 after:h-0.5 after:rounded-full',
      },
      {
        variant: 'line',
        orientation: 'vertical',
        className: 'h-8 justify-start px-3 after:inset-y-1.5 after:left-0 after:w-0.5 after:rounded-full',
      },
    ],
  },
)

interface TabsProps extends ComponentProps<typeof Primitive.Root> {
  variant?: TabsLook['variant']
}

export function Tabs({ variant = 'default', orientation = 'horizontal', className, ...rest }: TabsProps) {
  return (
    <TabsContext value={{ variant, orientation }}>
      <Primitive.Root
        data-slot="tabs"
        orientation={orientation}
        className={cn('flex gap-2', orientation === 'horizontal' ? 'flex-col' : 'flex-row', className)}
        {...mergeUiProps(rest, 'part:tabs')}
      />
    </TabsContext>
  )
}

export function TabsList({ className, ...rest }: ComponentProps<typeof Primitive.List>) {
  return (
    <Primitive.List
      data-slot="tabs-list"
      className={cn(tabsListVariants(useContext(TabsContext)), className)}
      {...mergeUiProps(rest, 'part:tabs-list')}
    />
  )
}

export function TabsTrigger({ className, ...rest }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      data-slot="tabs-trigger"
      className={cn(tabsTriggerVariants(useContext(TabsContext)), className)}
      {...mergeUiProps(rest, 'part:tabs-trigger')}
    />
  )
}

export function TabsContent({ className, ...rest }: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Content
      data-slot="tabs-content"
      className={cn('flex-1 outline-none', className)}
      {...mergeUiProps(rest, 'part:tabs-content')}
    />
  )
}
