import { inject, type InjectionKey, provide, shallowReactive } from 'vue'
import { useKeptExpansion } from './useKeptExpansion.ts'

export interface FileChangeExpansion {
  isExpanded: (turnId: string, path: string) => boolean
  toggle: (turnId: string, path: string) => void
  setExpanded: (turnId: string, paths: readonly string[], expanded: boolean) => void
}
export function createFileChangeExpansion(): FileChangeExpansion {
  const open = shallowReactive(new Map<string, ReadonlySet<string>>())
  const isExpanded = (turnId: string, path: string) => open.get(turnId)?.has(path) ?? false
  function setExpanded(turnId: string, paths: readonly string[], expanded: boolean): void {
    const next = new Set(open.get(turnId))
    for (const path of paths) {
      if (expanded) next.add(path)
      else next.delete(path)
    }
    open.set(turnId, next)
  }
  return {
    isExpanded,
    setExpanded,
    toggle: (turnId, path) => setExpanded(turnId, [path], !isExpanded(turnId, path)),
  }
}

const KEY: InjectionKey<FileChangeExpansion> = Symbol('ai-file-change-expansion')

export function provideFileChangeExpansion(sessionKey?: string): FileChangeExpansion {
  const expansion = useKeptExpansion('open-changes', sessionKey, createFileChangeExpansion)
  provide(KEY, expansion)
  return expansion
}
export function useFileChangeExpansion(): FileChangeExpansion {
  return inject(KEY, createFileChangeExpansion, true)
}
