import { cva } from 'class-variance-authority'

import { panelLook, rowLook } from '../looks'

/** Classes of a row in context and dropdown menus. `inset` leaves room for a check mark before the label. */
export const menuItemVariants = cva(rowLook, {
  variants: {
    variant: {
      default: '[&_svg:not([class*="text-"])]:text-icon',
      destructive: 'text-destructive focus:bg-destructive/10 focus:text-destructive',
    },
    inset: { true: 'pl-8', false: '' },
  },
  defaultVariants: { variant: 'default', inset: false },
})

export const menuPanelLook = `${panelLook} min-w-32 overflow-x-hidden overflow-y-auto p-1`
/** Offsets of a submenu, whose border and padding are 5 px wide: so its first row lines up with the parent row. */
export const submenuPlace = { sideOffset: 7, alignOffset: -5 }
export const openSubTriggerLook = 'data-[state=open]:bg-accent'
export const menuSeparatorLook = '-mx-1 my-1 h-px bg-border'
export const menuMarkLook = 'absolute left-2 flex size-4 items-center justify-center'
