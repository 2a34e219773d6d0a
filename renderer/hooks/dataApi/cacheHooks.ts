import { unstable_serialize } from 'swr'

import type { AnswerOf, CallPath } from '@renderer/services/dataApi/paths'

import { invalidate, queryKey, readEntry, writeEntry } from './queryCache'

const invalidateCache = async (paths: boolean | string | readonly string[] = true): Promise<void> => {
  if (paths !== false) await invalidate(typeof paths === 'string' ? [paths] : paths)
}

const readCache = <Path extends CallPath<'GET'>>(
  path: Path,
  query?: object,
): AnswerOf<Path, 'GET'> | undefined =>
  readEntry(unstable_serialize(queryKey(path, query))) as AnswerOf<Path, 'GET'> | undefined

const writeCache = async <Path extends CallPath<'GET'>>(
  path: Path,
  value: AnswerOf<Path, 'GET'>,
  query?: object,
): Promise<void> => {
  await writeEntry(queryKey(path, query), value)
}

/** Invalidates cached responses: those of the given paths, such as "/topics" and "/topics/*", or all. */
export const useInvalidateCache = () => invalidateCache

/** Reads the cached response of a path; undefined if there is none. */
export const useReadCache = () => readCache

/** Replaces the cached response of a path, which all its views show until it is fetched again. */
export const useWriteCache = () => writeCache
