import {
  CalendarIcon,
  CheckIcon,
  FileTextIcon,
  HashIcon,
  type LucideIcon,
  PlusIcon,
  TagIcon,
  Trash2Icon,
} from 'lucide-react'
import { type KeyboardEvent, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type Document, isScalar, parseDocument } from 'yaml'

import { Button, TextareaInput } from '../../kit'
import type { NodeViewProps } from './portals'

type Kind = 'array' | 'date' | 'number' | 'string' | 'boolean'

const ICONS: Readonly<Record<Kind, LucideIcon>> = {
  array: TagIcon,
  date: CalendarIcon,
  number: HashIcon,
  string: FileTextIcon,
  boolean: CheckIcon,
}

function getPropertyIcon(kind: Kind, size = 16) {
  const Icon = ICONS[kind]
  return <Icon size={size} aria-hidden />
}

const kindOf = (value: unknown): Kind => {
  if (Array.isArray(value)) return 'array'
  if (typeof value === 'number') return 'number'
  if (typeof value === 'boolean') return 'boolean'
  return value instanceof Date || /^\d{4}-\d{2}-\d{2}/.test(String(value)) ? 'date' : 'string'
}

/** The properties of a note, line by line; what is more than a list of values is edited as it is written. */
export function FrontMatterNodeView({ node, editor, getPos }: NodeViewProps) {
  const { t } = useTranslation()
  const content = String(node.attrs.content)
  const properties = useMemo(() => readProperties(content), [content])
  const [isAdding, setIsAdding] = useState(false)

  const store = (next: string) => {
    const position = getPos()
    if (position === undefined || next === content) return
    editor.view.dispatch(editor.state.tr.setNodeMarkup(position, null, { content: next }))
  }
  const change = (edit: (yaml: Document) => void) => {
    const yaml = parseDocument(content)
    edit(yaml)
    store(yaml.toString({ lineWidth: 0, flowCollectionPadding: false }).trimEnd())
  }
  const add = (name: string) => {
    setIsAdding(false)
    const isThere = properties?.some((known) => known.name === name.trim())
    if (name.trim() && !isThere) change((yaml) => yaml.set(name.trim(), ''))
  }

  if (!properties) {
    return (
      <TextareaInput
        aria-label={t('richEditor.frontMatter.title')}
        className="font-mono text-sm"
        defaultValue={content}
        key={content}
        readOnly={!editor.isEditable}
        onBlur={(event) => store(event.target.value)}
      />
    )
  }
  return (
    <div
      className="flex flex-col gap-0.5 text-sm"
      aria-label={t('richEditor.frontMatter.title')}
      role="group"
    >
      {properties.map(({ name, text, kind }) => (
        <div key={name} className="group flex min-h-7 items-center gap-2">
          <span className="flex w-40 shrink-0 items-center gap-2 truncate text-muted-foreground">
            {getPropertyIcon(kind, 14)}
            <span className="truncate">{name}</span>
          </span>
          <Line
            key={text}
            label={name}
            text={text}
            isReadOnly={!editor.isEditable}
            onSubmit={(next) => next !== text && change((yaml) => yaml.set(name, readValue(next, kind)))}
          />
          {editor.isEditable && (
            <Button
              variant="ghost"
              size="icon-sm"
              className="opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
              aria-label={t('common.delete')}
              onClick={() => change((yaml) => yaml.delete(name))}
            >
              <Trash2Icon />
            </Button>
          )}
        </div>
      ))}
      {isAdding ? (
        <Line label={t('richEditor.frontMatter.add')} text="" isNew onSubmit={add} />
      ) : (
        editor.isEditable && (
          <Button variant="ghost" size="sm" className="self-start" onClick={() => setIsAdding(true)}>
            <PlusIcon />
            {t('richEditor.frontMatter.add')}
          </Button>
        )
      )}
    </div>
  )
}

interface LineProps {
  label: string
  text: string
  isNew?: boolean
  isReadOnly?: boolean
  onSubmit: (text: string) => void
}

function Line({ label, text, isNew, isReadOnly, onSubmit }: LineProps) {
  const leave = ({ key, currentTarget }: KeyboardEvent<HTMLInputElement>) => {
    if (key === 'Escape') currentTarget.value = text
    if (key === 'Escape' || key === 'Enter') currentTarget.blur()
  }
  return (
    <input
      aria-label={label}
      placeholder={isNew ? label : undefined}
      className="h-7 min-w-0 flex-1 rounded-md bg-transparent px-2 outline-none hover:bg-accent focus:bg-accent"
      defaultValue={text}
      readOnly={isReadOnly}
      ref={isNew ? (input) => input?.focus() : undefined}
      onKeyDown={leave}
      onBlur={(event) => onSubmit(event.target.value)}
    />
  )
}

interface Property {
  name: string
  text: string
  kind: Kind
}

/** Undefined when it isn't a list of simple values. */
function readProperties(content: string): Property[] | undefined {
  const yaml = parseDocument(content)
  const values: unknown = yaml.errors.length > 0 ? undefined : (yaml.toJS() ?? {})
  if (typeof values !== 'object' || values === null || Array.isArray(values)) return undefined
  const entries = Object.entries(values as Record<string, unknown>)
  const isSimple = (value: unknown) => typeof value !== 'object' || value === null
  if (!entries.every(([, value]) => isSimple(value) || (Array.isArray(value) && value.every(isSimple)))) {
    return undefined
  }
  return entries.map(([name, value]) => {
    const node = yaml.get(name, true)
    // As it is written: "1.10" is another version than 1.1.
    const source = isScalar(node) ? node.source : undefined
    return { name, text: Array.isArray(value) ? value.join(', ') : (source ?? ''), kind: kindOf(value) }
  })
}

function readValue(text: string, kind: Kind): unknown {
  if (kind === 'array') {
    return text
      .split(/[,，、]/)
      .map((item) => item.trim())
      .filter(Boolean)
  }
  if (kind === 'number' && text.trim() && Number.isFinite(Number(text))) return Number(text)
  if (kind === 'boolean' && /^(?:true|false)$/.test(text)) return text === 'true'
  return text
}
