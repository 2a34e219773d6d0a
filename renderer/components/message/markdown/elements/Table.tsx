import { CopyIcon, FileSpreadsheetIcon } from 'lucide-react'
import { type RefObject, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, isTabPressed } from '@renderer/components/kit'
import { useOptionalMessageListActions } from '@renderer/components/message-list'

import { useColumnWidths } from './columnWidths'
import { htmlOf, readTable } from '../../selection/copyOf'
import type { ElementProps } from './types'

interface TableProps extends ElementProps<'table'> {
  /** Its rows are laid out by themselves, and only near sight. */
  isLong?: boolean
}

/** A wide table scrolls by itself; the text around it stays where it is. */
export function Table({ node: _node, isLong = false, ...rest }: TableProps) {
  const { t } = useTranslation()
  const table = useRef<HTMLTableElement>(null)
  useColumnWidths(table, isLong, rest.children)
  // A long conversation has many tables, and most are only read.
  const [isPointedAt, setIsPointedAt] = useState(false)
  const [hasKeyboard, setHasKeyboard] = useState(false)
  const [isNamed, setIsNamed] = useState(false)
  return (
    <div
      className="relative"
      onPointerEnter={() => setIsPointedAt(true)}
      onPointerLeave={() => setIsPointedAt(false)}
      onFocus={() => {
        setHasKeyboard(true)
        setIsNamed((wasNamed) => wasNamed || isTabPressed())
      }}
      onBlur={({ currentTarget, relatedTarget }) => {
        if (currentTarget.contains(relatedTarget)) return
        setHasKeyboard(false)
        setIsNamed(false)
      }}
    >
      <div
        // Who only reads hears of the table itself, and not twice. A new role would also throw screen readers out of it.
        role={isNamed ? 'group' : undefined}
        aria-label={isNamed ? t('richEditor.toolbar.table') : undefined}
        className="table-scroll"
        tabIndex={0}
      >
        <table {...rest} ref={table} className={isLong ? 'long-table' : undefined} dir="auto" />
      </div>
      {(isPointedAt || hasKeyboard) && <TableActions table={table} />}
    </div>
  )
}

function TableActions({ table }: { table: RefObject<HTMLTableElement | null> }) {
  const { t } = useTranslation()
  const { copyRichContent, exportTableAsExcel } = useOptionalMessageListActions() ?? {}
  const copy = () => {
    const { copy: copied, rows } = readTable(table.current!)
    // Whoever takes the text would begin a new row at each line end.
    const lines = rows.map((cells) => cells.map((cell) => cell.replaceAll(/\s+/g, ' ')).join('\t'))
    void copyRichContent?.({ plainText: lines.join('\n'), html: htmlOf(copied) })
  }
  if (!copyRichContent && !exportTableAsExcel) return null
  return (
    <div className="pointer-events-none absolute -top-7.5 right-0 bottom-0 in-[.stretch>:first-child]:top-0">
      {/*
        Above the names of the columns, and in sight however far down somebody reads. A text that begins with the table shows
        nothing above it.
      */}
      <div className="pointer-events-auto sticky top-2 flex rounded-md border bg-popover shadow-sm">
        {copyRichContent && (
          <Button variant="ghost" size="icon-sm" aria-label={t('message.table.copy')} onClick={copy}>
            <CopyIcon aria-hidden />
          </Button>
        )}
        {exportTableAsExcel && (
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={t('message.table.to_excel')}
            onClick={() => void exportTableAsExcel(table.current!)}
          >
            <FileSpreadsheetIcon aria-hidden />
          </Button>
        )}
      </div>
    </div>
  )
}
