/** The looks that every column of the settings has, also those that a page draws for itself. */

export const settingsSubmenuScrollClassName =
  'h-full w-(--settings-width) shrink-0 overflow-x-hidden border-r-[0.5px] select-none'
export const settingsSubmenuListClassName = 'gap-0.5 px-2.5 pb-2.5'
export const settingsSubmenuItemClassName =
  'h-8 gap-2.5 font-normal hover:bg-sidebar-accent/60 data-[active=true]:bg-sidebar-accent [&_svg]:size-4'
export const settingsSubmenuItemLabelClassName = 'in-data-[active=true]:font-medium'
export const settingsSubmenuSectionTitleClassName =
  'truncate px-2 pt-2 pb-0.5 text-xs text-foreground-tertiary first:pt-0'
export const settingsSubmenuDividerClassName = 'my-0 h-2 bg-transparent'

export const settingsContentScrollClassName = 'h-full min-h-0 min-w-0 flex-1 overflow-x-hidden'
export const settingsContentHeaderClassName = 'mb-5 flex min-h-8 shrink-0 flex-wrap items-center gap-2 px-4'
export const settingsContentHeaderTitleClassName =
  'min-w-0 grow truncate text-[15px] font-semibold text-foreground'
