import type { Extensions } from '@tiptap/core'
import { Image } from '@tiptap/extension-image'
import { TaskItem, TaskList } from '@tiptap/extension-list'
import { Paragraph } from '@tiptap/extension-paragraph'
import { Table, TableCell, TableHeader, TableRow } from '@tiptap/extension-table'
import { StarterKit } from '@tiptap/starter-kit'

import { BlockMath, InlineMath } from './formulas'
import { InlineSource, SoftBreak, SourceBlock, YamlFrontMatter } from './sources'

/** A picture is part of its line, also when it stands there alone. */
const NoteParagraph = Paragraph.extend({
  parseMarkdown: (token, { createNode, parseInline }) =>
    createNode('paragraph', undefined, parseInline(token.tokens ?? [])),
})

/** All that a note can be made of. */
export const noteNodes: Extensions = [
  StarterKit.configure({ paragraph: false }),
  NoteParagraph,
  Image.configure({ inline: true }),
  Table,
  TableRow,
  TableHeader,
  TableCell,
  TaskList,
  TaskItem.configure({ nested: true }),
  BlockMath,
  InlineMath,
  InlineSource,
  SoftBreak,
  SourceBlock,
  YamlFrontMatter,
]
