/** Classes that several kinds of components share, so that they look alike. */

/** A field that the user fills in: its focus and its error show on the border. */
export const fieldLook = [
  'rounded-lg border border-input bg-field text-base shadow-xs outline-none transition-[border-color,box-shadow]',
  'focus-visible:border-primary focus-visible:ring-3 focus-visible:ring-primary/20',
  'aria-invalid:border-destructive aria-invalid:ring-3 aria-invalid:ring-destructive/20',
  'disabled:cursor-not-allowed disabled:opacity-50',
].join(' ')

/** A panel that floats above the page next to what opened it. */
export const panelLook =
  'panel-motion window-no-drag rounded-xl border bg-popover text-popover-foreground shadow-lg outline-none'

/** A row of a menu or list; Radix and cmdk focus or mark the row that the keyboard or the pointer is on. */
export const rowLook = [
  'relative flex min-h-7 cursor-default items-center gap-2 rounded-md px-2 py-1 text-sm outline-none select-none',
  'focus:bg-accent focus:text-accent-foreground data-highlighted:bg-accent data-[selected=true]:bg-accent',
  // On enabled rows Radix leaves the attribute off, and cmdk sets it to "false".
  'not-data-[disabled=false]:data-disabled:pointer-events-none not-data-[disabled=false]:data-disabled:opacity-50',
  '[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg[width="24"]:not([class*="size-"])]:size-4',
].join(' ')

/** A field that opens a list: faintly tinted, because nothing is typed into it. */
export const choiceLook = `${fieldLook} bg-choice data-[state=open]:border-primary aria-disabled:pointer-events-none aria-disabled:opacity-50`
