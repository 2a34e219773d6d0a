import { CopyIcon, FileSpreadsheetIcon } from 'lucide-react'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { useOptionalMessageListActions } from '@renderer/components/message-list'

import type { ElementProps } from './types'

/** A wide table scrolls by itself; the text around it stays where it is. */
export function Table({ node: _node, ...rest }: ElementProps<'table'>) {
  const table = useRef<HTMLTableElement>(null)
  // A long conversation has many tables, and most are only read.
  const [isPointedAt, setIsPointedAt] = useState(false)
  return (
    <div
      className="relative"
      onPointerEnter={() => setIsPointedAt(true)}
      onPointerLeave={() => setIsPointedAt(false)}
    >
      <div className="table-scroll" tabIndex={0}>
        <table {...rest} ref={table} dir="auto" />
      </div>
      {isPointedAt && <TableActions getTable={() => table.current!} />}
    </div>
  )
}

function TableActions({ getTable }: { getTable: () => HTMLTableElement }) {
  const { t } = useTranslation()
  const { copyRichContent, exportTableAsExcel } = useOptionalMessageListActions() ?? {}
  const copy = () => {
    const table = getTable()
    void copyRichContent?.({ plainText: table.innerText, html: table.outerHTML })
  }
  if (!copyRichContent && !exportTableAsExcel) return null
  return (
    <div className="absolute top-0 right-0 flex rounded-md border bg-popover shadow-sm">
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
          onClick={() => void exportTableAsExcel(getTable())}
        >
          <FileSpreadsheetIcon aria-hidden />
        </Button>
      )}
    </div>
  )
}
