import { createGenerateImageToolEntry } from '../../images/generateImageTool'
import { registry, type ToolRegistry } from '../ToolRegistry'
import { createFsReadToolEntry } from './fsRead'
import { createReadFileToolEntry } from './readFile'
import { createWebFetchToolEntry, createWebSearchToolEntry } from './webTools'

/** The application's own tools for chats, as far as their work is done here. */
export function registerBuiltinTools(target: ToolRegistry = registry): void {
  for (const entry of [
    createFsReadToolEntry(),
    createGenerateImageToolEntry(),
    createReadFileToolEntry(),
    createWebFetchToolEntry(),
    createWebSearchToolEntry(),
  ]) {
    target.register(entry)
  }
}
