import type { GitFileTexts } from '@shared/contract/git.ts'
import { onScopeDispose, type Ref, shallowRef, triggerRef, watch } from 'vue'
import { isLargeDiff, prepareDiffLines, shareDiffLines } from '@/model/git/compare-texts.ts'
import { isPureRename } from '@/model/git/diff/diff-rows.ts'
import type { DiffFileEntry, DiffFileLoadState } from '@/model/git/diff-types.ts'

export type LoadDiffTexts = (entry: DiffFileEntry) => Promise<Partial<GitFileTexts> | null>
export type DiffStates = ReadonlyMap<string, DiffFileLoadState>

export interface DiffFileTexts {
  states: Readonly<Ref<DiffStates>>
  requestFiles: (keys: readonly string[]) => void
  retryFile: (key: string) => void
}

const hasText = ({ file }: DiffFileEntry) => (file.oldText ?? file.newText ?? null) !== null

/** Loads the texts of a diff's files, a few at a time, and again when a file has changed. */
export function useDiffFileTexts(options: {
  entries: () => readonly DiffFileEntry[]
  load: () => LoadDiffTexts
  shouldLoad: (entry: DiffFileEntry) => boolean
  concurrency?: number
}): DiffFileTexts {
  const { shouldLoad, concurrency = 4 } = options
  const states = shallowRef(new Map<string, DiffFileLoadState>())
  let byKey = new Map<string, DiffFileEntry>()
  /** Increases when the list of files changes. Answers for an older list are dropped. */
  let generation = 0
  let queue: string[] = []
  const running = new Set<string>()
  /** Running and finished requests by source. Several entries can have the same source and share its request. */
  const fetches = new Map<string, Promise<Partial<GitFileTexts> | null>>()

  function setState(key: string, state: DiffFileLoadState): void {
    // A diff may have 100,000 files, so the others aren't copied.
    states.value.set(key, state)
    triggerRef(states)
  }

  watch(
    options.entries,
    entries => {
      generation++
      queue = []
      running.clear()
      fetches.clear()
      byKey = new Map(entries.map(entry => [entry.key, entry]))
      const next = new Map<string, DiffFileLoadState>()
      for (const entry of entries) {
        const { file, key, revision } = entry
        const old = states.value.get(key)
        // If loading a file has failed, try again when the file has changed.
        const isMended = old?.status === 'error' && old.revision !== revision
        // Load the text of a deleted file only on request. Drop what was loaded before, which would show its former changes.
        const isDeleted = file.kind === 'deleted' && old?.file.kind !== 'deleted'
        const isOver = isMended || isDeleted
        if (old && old.status !== 'loading' && !isOver)
          next.set(key, old.refreshing ? { ...old, refreshing: false } : old)
        const needsNothing = file.binary || isPureRename(file) || (hasText(entry) && !isLargeDiff(file))
        if (needsNothing && next.get(key)?.status !== 'ready')
          next.set(key, { status: 'ready', file, revision })
      }
      states.value = next
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(() => generation++)

  async function fetchTexts(entry: DiffFileEntry): Promise<Partial<GitFileTexts> | null> {
    const source = entry.sourceKey ?? entry.key
    let fetch = fetches.get(source)
    if (!fetch) {
      fetch = hasText(entry) ? Promise.resolve(entry.file) : options.load()(entry)
      fetches.set(source, fetch)
      // After a failure, the next request must load the text again.
      const forget = () => fetches.get(source) === fetch && fetches.delete(source)
      fetch.then(result => result || forget(), forget)
    }
    const texts = await fetch
    if (texts) await prepareDiffLines(texts)
    return texts
  }

  async function loadFile(entry: DiffFileEntry): Promise<void> {
    const { key, file, revision } = entry
    const begun = generation
    running.add(key)
    const before = states.value.get(key)
    const wasReady = before?.status === 'ready'
    setState(key, wasReady ? { ...before, refreshing: true } : { status: 'loading', file, revision })
    const texts = await fetchTexts(entry).catch(() => null)
    if (begun !== generation) return
    if (texts) {
      const loaded = { ...file, oldText: texts.oldText ?? null, newText: texts.newText ?? null }
      shareDiffLines(texts, loaded)
      setState(key, { status: 'ready', file: loaded, revision })
    } else if (wasReady) setState(key, { ...before, revision, refreshing: false })
    else setState(key, { status: 'error', file, revision })
    running.delete(key)
    startLoads()
  }
  function startLoads(): void {
    while (running.size < concurrency && queue.length) {
      const entry = byKey.get(queue.shift()!)
      if (entry && shouldLoad(entry)) void loadFile(entry)
    }
  }

  function requestFiles(keys: readonly string[]): void {
    for (const key of keys) {
      const entry = byKey.get(key)
      if (!entry || running.has(key) || queue.includes(key) || !shouldLoad(entry)) continue
      const state = states.value.get(key)
      const isSettled = state?.status === 'loading' || state?.status === 'error'
      if (isSettled || (state?.status === 'ready' && state.revision === entry.revision)) continue
      queue.push(key)
    }
    startLoads()
  }
  return {
    states,
    requestFiles,
    retryFile(key) {
      const state = states.value.get(key)
      if (state) setState(key, { ...state, status: 'pending' })
      requestFiles([key])
    },
  }
}
