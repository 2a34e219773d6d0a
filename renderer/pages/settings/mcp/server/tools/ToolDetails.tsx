import type { McpCatalogTool } from '@shared/data/mcp'
import { isRecord } from '@shared/utils/isRecord'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Badge, cn, RequiredMark } from '@renderer/components/kit'
import { Markdown } from '@renderer/components/message/markdown/MarkdownCore'

/** Deeper than this, nobody reads a schema any more. */
const MAX_DEPTH = 4

type Properties = Readonly<Record<string, unknown>>

export const hasDetails = ({ description, inputSchema: { properties = {} } }: McpCatalogTool): boolean =>
  Boolean(description) || Object.keys(properties).length > 0

/** What the tool does and what it wants to know. */
export function ToolDetails({ tool: { id, description, inputSchema } }: { tool: McpCatalogTool }) {
  const { t } = useTranslation()
  const { properties = {}, required = [] } = inputSchema
  const hasInput = Object.keys(properties).length > 0
  const heading = (text: string) => <h4 className="text-xs text-muted-foreground">{text}</h4>
  return (
    <div className="flex flex-col gap-2 py-1 text-sm whitespace-normal select-text">
      {description && (
        <>
          {heading(t('common.description'))}
          <Markdown id={`mcp-tool-description-${id}`}>{description}</Markdown>
        </>
      )}
      {hasInput && (
        <>
          {heading(t('settings.mcp.tools.inputSchema.label'))}
          <SchemaProperties properties={properties} required={required} depth={0} />
        </>
      )}
    </div>
  )
}

function SchemaProperties(props: { properties: Properties; required: unknown; depth: number }) {
  const { properties, required, depth } = props
  const names = Array.isArray(required) ? required : []
  return (
    <div
      data-ui="settings.render-schema-properties"
      className={cn(depth === 0 ? 'divide-y rounded-lg border px-3' : 'border-l pl-3')}
    >
      {Object.entries(properties).map(([name, schema]) => (
        <Property
          key={name}
          name={name}
          schema={isRecord(schema) ? schema : {}}
          isRequired={names.includes(name)}
          depth={depth}
        />
      ))}
    </div>
  )
}

interface PropertyProps {
  name: string
  schema: Properties
  isRequired: boolean
  depth: number
}

function Property({ name, schema, isRequired, depth }: PropertyProps) {
  const { t } = useTranslation()
  const { description, enum: values } = schema
  const items = isRecord(schema['items']) ? schema['items'] : {}
  const type = toTypeName(schema['type'])
  const typeName = type === 'array' && items['type'] ? `${toTypeName(items['type'])}[]` : type
  const inner =
    type === 'object' ? schema : type === 'array' && items['type'] === 'object' ? items : undefined
  const innerProperties = inner?.['properties']
  return (
    <div data-ui="settings.render-property" data-schema-property={name} className="flex flex-col gap-1 py-2">
      <div className="flex flex-wrap items-center gap-2">
        <span className="font-medium break-all">{name}</span>
        {isRequired && (
          <span title={t('common.required_field')}>
            <RequiredMark />
          </span>
        )}
        {typeName && <Badge className={typeColors[type]}>{typeName}</Badge>}
      </div>
      {typeof description === 'string' && <p className="text-xs text-muted-foreground">{description}</p>}
      {Array.isArray(values) && (
        <Line label={t('settings.mcp.tools.inputSchema.enum.allowedValues')}>
          {values.map((value) => (
            <Badge key={toText(value)} variant="outline">
              {toText(value)}
            </Badge>
          ))}
        </Line>
      )}
      {isRecord(innerProperties) && depth < MAX_DEPTH && (
        <SchemaProperties properties={innerProperties} required={inner?.['required']} depth={depth + 1} />
      )}
    </div>
  )
}

const Line = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex flex-wrap items-center gap-1.5 text-xs text-muted-foreground">
    {label}
    {children}
  </div>
)

const typeColors: Readonly<Record<string, string>> = {
  string: 'text-info',
  number: 'text-success',
  integer: 'text-success',
  boolean: 'text-warning',
}

/** One of several, mostly: that a value may be missing is said already. */
const toTypeName = (type: unknown): string =>
  Array.isArray(type)
    ? type
        .filter((name) => name !== 'null')
        .map(toText)
        .join(' | ')
    : toText(type)

const toText = (value: unknown): string =>
  typeof value === 'string' ? value : value === undefined ? '' : JSON.stringify(value)
