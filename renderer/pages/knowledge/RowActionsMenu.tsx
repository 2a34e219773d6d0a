import { type CommandMenuExtraItem, MoreMenu } from '@renderer/command'

interface RowActionsMenuProps {
  /** Of what the row shows. */
  name: string
  getItems: () => CommandMenuExtraItem[]
}

/** What can be done with a row; seen while the row, a `group/row`, is hovered or has the focus. */
export const RowActionsMenu = (props: RowActionsMenuProps) => (
  <span className="flex" onClick={(event) => event.stopPropagation()}>
    <MoreMenu
      {...props}
      className="size-6 opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100 data-[state=open]:bg-accent data-[state=open]:opacity-100"
    />
  </span>
)
