import { DynamicVirtualList, Scrollbar } from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const GROUP = 50
const rows = Array.from({ length: 20_000 }, (_, index) => ({
  id: index,
  title: index % GROUP === 0 ? `Group ${index / GROUP + 1}` : `Conversation ${index}`,
  lines: index % 7 === 0 ? 2 : 1,
}))
const isHeader = (index: number) => index % GROUP === 0

function Examples() {
  return (
    <>
      <Example
        title="20,000 rows of their own heights"
        note="Group headers stay at the top while their rows go by."
      >
        <DynamicVirtualList
          data-testid="long-list"
          aria-label="Long list"
          tabIndex={0}
          list={rows}
          size={320}
          estimateSize={(index) => (isHeader(index) ? 28 : 34)}
          isSticky={isHeader}
          getItemKey={(index) => rows[index]!.id}
          className="w-96 rounded-xl border bg-card"
        >
          {(row, index) =>
            isHeader(index) ? (
              <div className="flex h-7 items-center bg-card px-3 text-xs font-medium text-muted-foreground">
                {row.title}
              </div>
            ) : (
              <div className="px-3 py-1.5 text-sm">
                <p className="truncate">{row.title}</p>
                {row.lines > 1 && (
                  <p className="truncate text-xs text-muted-foreground">With a second line</p>
                )}
              </div>
            )
          }
        </DynamicVirtualList>
      </Example>
      <Example title="Scrollbar" note="The bar shows while one scrolls.">
        <Scrollbar
          tabIndex={0}
          aria-label="Notes"
          role="region"
          className="h-32 w-72 rounded-xl border p-3 text-sm"
        >
          {Array.from({ length: 30 }, (_, index) => (
            <p key={index}>Line {index + 1}</p>
          ))}
        </Scrollbar>
      </Example>
    </>
  )
}

export default { title: 'Scrolling', group: 'Layout', Examples } satisfies GallerySection
