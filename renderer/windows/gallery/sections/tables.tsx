import { RotateCcwIcon, TrashIcon } from 'lucide-react'
import { useState } from 'react'

import {
  Badge,
  Button,
  DataTable,
  type DataTableColumn,
  Item,
  ItemContent,
  ItemDescription,
  ItemGroup,
  ItemTitle,
  Pagination,
  PaginationContent,
  PaginationLink,
  PaginationNext,
  PaginationPrevious,
  Switch,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

interface Backup {
  name: string
  size: number
  made: string
}

const backups: Backup[] = [
  { name: 'vorelith.2026-03-14.zip', size: 812, made: '2026-03-14' },
  { name: 'vorelith.2026-03-07.zip', size: 790, made: '2026-03-07' },
  { name: 'before-update.zip', size: 1204, made: '2026-02-21' },
]

const columns: DataTableColumn<Backup>[] = [
  { accessorKey: 'name', header: 'Name' },
  { accessorKey: 'made', header: 'Made', meta: { width: 130 } },
  {
    accessorKey: 'size',
    header: 'Size',
    cell: ({ row }) => `${row.original.size} MB`,
    meta: { width: 110, align: 'right', className: 'tabular-nums' },
  },
  {
    id: 'actions',
    header: '',
    meta: { width: 90, align: 'right' },
    cell: ({ row }) => (
      <span className="inline-flex gap-1">
        <Button variant="ghost" size="icon-sm" aria-label={`Restore ${row.original.name}`}>
          <RotateCcwIcon aria-hidden />
        </Button>
        <Button variant="ghost" size="icon-sm" aria-label={`Delete ${row.original.name}`}>
          <TrashIcon aria-hidden />
        </Button>
      </span>
    ),
  },
]

const tools = [
  { name: 'read_file', about: 'Reads a text file.', fields: ['path', 'encoding'] },
  { name: 'search', about: 'Searches the notes.', fields: ['query'] },
]
const toolColumns: DataTableColumn<(typeof tools)[number]>[] = [
  { accessorKey: 'name', header: 'Tool', enableSorting: false },
  { accessorKey: 'about', header: 'What it does', enableSorting: false },
  {
    id: 'enabled',
    header: 'Allowed',
    meta: { align: 'center', width: 90 },
    cell: ({ row }) => <Switch size="sm" defaultChecked aria-label={`Allow ${row.original.name}`} />,
  },
]

function Examples() {
  const [keys, setKeys] = useState<(string | number)[]>(['before-update.zip'])
  const [page, setPage] = useState(2)
  return (
    <>
      <Example title="Sorting and choosing" note="Shift and a press choose all rows in between.">
        <DataTable
          columns={columns}
          data={backups}
          rowKey="name"
          selection={{ selectedRowKeys: keys, onChange: setKeys }}
        />
      </Example>
      <Example title="One choice, rows that unfold">
        <DataTable
          columns={toolColumns}
          data={tools}
          rowKey="name"
          selection={{ type: 'single' }}
          renderExpandedRow={({ fields }) => (
            <span className="flex gap-1">
              {fields.map((field) => (
                <Badge key={field} variant="outline">
                  {field}
                </Badge>
              ))}
            </span>
          )}
        />
      </Example>
      <Example title="Empty and loading" className="*:flex-1">
        <DataTable columns={columns.slice(0, 2)} data={[]} rowKey="name" emptyText="No backups yet" />
        <DataTable columns={columns.slice(0, 2)} data={[]} rowKey="name" loading />
      </Example>
      <Example title="Pages">
        <Pagination>
          <PaginationContent>
            <li>
              <PaginationPrevious onClick={() => setPage(Math.max(1, page - 1))} />
            </li>
            {[1, 2, 3].map((number) => (
              <li key={number}>
                <PaginationLink isActive={number === page} onClick={() => setPage(number)}>
                  {number}
                </PaginationLink>
              </li>
            ))}
            <li>
              <PaginationNext onClick={() => setPage(Math.min(3, page + 1))} />
            </li>
          </PaginationContent>
        </Pagination>
      </Example>
      <Example title="Item rows">
        <ItemGroup className="w-96 rounded-xl border bg-card">
          {['Every morning', 'On Mondays'].map((name) => (
            <Item key={name} role="listitem">
              <ItemContent>
                <ItemTitle>{name}</ItemTitle>
                <ItemDescription>Reads the news and writes a summary into the notes.</ItemDescription>
              </ItemContent>
              <Switch aria-label={name} defaultChecked />
            </Item>
          ))}
        </ItemGroup>
      </Example>
    </>
  )
}

export default { title: 'Tables and rows', group: 'Layout', Examples } satisfies GallerySection
