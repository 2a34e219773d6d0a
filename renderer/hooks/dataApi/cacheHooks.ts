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

/** Declares answers out of date: those of the paths given, such as "/topics" and "/topics/*", or all. */
export const useInvalidateCache = () => invalidateCache

/** What a path answered last, if anybody has asked. */
export const useReadCache = () => readCache

/** Changes what all views of a path show, until it is fetched again. */
export const useWriteCache = () => writeCache
