/*
 * Passes a lookup for a line's HTML down the component tree. Without a provider, the lookup
 * returns null for every line.
 */
import type { DiffLine } from '@shared/line-diff.ts'
import { inject, type InjectionKey, provide } from 'vue'

type FindLineHtml = (fileKey: string, line: DiffLine) => string | null
const KEY: InjectionKey<FindLineHtml> = Symbol('diff-line-html')

export function provideDiffColors(find: FindLineHtml): void {
  provide(KEY, find)
}
export function useDiffColors(): FindLineHtml {
  return inject(KEY, () => null)
}
