import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { agentHandleFromName, validateAgentHandle } from '@shared/agents/agent-handle.ts'
import { toFailure } from '@shared/errors.ts'
import { useEventListener } from '@vueuse/core'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, watch } from 'vue'
import { cloneAgent, createBlankAgent } from '@/model/agents/agent-drafts.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { useAgentDefinitions } from '@/store/agents/agent-definitions.ts'
import { noteChangeBesideUndo } from '@/store/settings/changes-beside-undo.ts'
import { noteWordsAtRisk } from '@/store/app/words-at-risk.ts'
import { useAgentDraftEditor } from '@/store/agents/agent-draft-editor.ts'

const QUIET_MS = 600

export interface AgentEditorAutosave {
  draft: Ref<AgentDefinition>
  dirty: ComputedRef<boolean>
  saving: Readonly<Ref<boolean>>
  status: ComputedRef<'Saving…' | 'Saved' | 'Unsaved'>
  nameError: ComputedRef<string | null>
  handleError: ComputedRef<string | null>
  saveError: Readonly<Ref<string | null>>
  /** Change of the file elsewhere while the editor has unsaved changes; null if there is none. */
  conflict: ComputedRef<'changed' | 'deleted' | null>
  /** Resolves the conflict by keeping either the draft or the file. */
  settle: (keep: 'draft' | 'file') => Promise<boolean>
  setName: (name: string) => void
  setHandle: (handle: string) => void
  /** Saves all changes. Returns false if some can't be saved. */
  flush: () => Promise<boolean>
  /** Replaces the draft, unless it has unsaved changes. */
  reset: (agent: AgentDefinition) => void
  /** Drops unsaved changes, so that closing the editor saves nothing. */
  discard: () => void
}

export function useAgentEditorAutosave(
  agent: AgentDefinition | undefined,
  onSaved: (agent: AgentDefinition) => void,
): AgentEditorAutosave {
  const store = useAgentDefinitions()
  const editor = useAgentDraftEditor()
  const toasts = useToastQueue()

  const first = agent ? cloneAgent(agent) : createBlankAgent()
  const kept = editor.unsaved.get(first.id)
  editor.unsaved.delete(first.id)
  const draft = ref(kept?.draft ?? first)
  const text = computed(() => JSON.stringify(draft.value))
  const baseline = ref(kept?.baseline ?? JSON.stringify(first))
  const baseVersion = computed(() => (JSON.parse(baseline.value) as AgentDefinition).version)

  const saving = ref(false)
  const saveError = ref<string | null>(null)
  const serverHandleError = ref<string | null>(null)
  let followsName = !first.handle
  let timer: ReturnType<typeof setTimeout> | undefined
  let running: Promise<boolean> | undefined
  /** The text that `put` has set last. Empty once the person has edited it, so that going back to it counts as an edit, too. */
  let applied = text.value
  let isDisposed = false

  const dirty = computed(() => text.value !== baseline.value)
  const nameError = computed(() => (draft.value.name.trim() ? null : 'Name is required'))
  const handleError = computed(
    () =>
      serverHandleError.value ??
      validateAgentHandle(draft.value.handle, draft.value.scope, store.agents, draft.value.id),
  )
  /** Whether the person wants to keep the agent although its file was deleted. */
  const overrules = ref(false)
  const stored = computed(() => store.agents.find(({ id }) => id === draft.value.id))
  const conflict = computed(() => {
    if (!draft.value.id || saving.value || !store.loaded) return null
    if (!stored.value) return overrules.value ? null : 'deleted'
    return dirty.value && stored.value.version !== baseVersion.value ? 'changed' : null
  })
  const isSound = computed(
    () => !nameError.value && !handleError.value && draft.value.source !== 'builtin' && !conflict.value,
  )
  /** Whether there is anything to save. An agent from a template has no edits, but it has no file yet, either. */
  const isOpen = computed(() => dirty.value || !draft.value.id || overrules.value)

  /** Whether to save automatically. An agent from a template is complete, so it is saved without an edit. */
  const isToSave = computed(() => (dirty.value || (!!agent && !draft.value.id)) && isSound.value)
  const isWaiting = computed(() => isToSave.value && !saveError.value)

  // Warns before closing if changes can't be saved, as when the name is missing or there is a conflict.
  noteWordsAtRisk(() => (dirty.value && !isWaiting.value ? draft.value.name.trim() || 'New agent' : null))

  function put(next: AgentDefinition, saved = next): void {
    draft.value = cloneAgent(next)
    baseline.value = JSON.stringify(saved)
    applied = text.value
  }
  function schedule(): void {
    clearTimeout(timer)
    if (!isDisposed && isToSave.value) timer = setTimeout(() => void save(), QUIET_MS)
  }
  schedule()
  watch(text, now => {
    if (now === applied) return
    applied = ''
    saveError.value = null
    serverHandleError.value = null
    schedule()
  })
  watch(
    () => store.agents,
    () => {
      if (stored.value) reset(stored.value)
      // Try again to save, which may have failed because the agents couldn't be read.
      schedule()
    },
  )

  function save(): Promise<boolean> {
    clearTimeout(timer)
    if (running) return running
    if (!isOpen.value) return Promise.resolve(true)
    if (!isSound.value) return Promise.resolve(false)
    saving.value = true
    running = send(text.value).finally(() => {
      saving.value = false
      running = undefined
      if (!dirty.value || saveError.value) return
      if (isDisposed) void save()
      else schedule()
    })
    return running
  }
  async function send(snapshot: string): Promise<boolean> {
    const sent = JSON.parse(snapshot) as AgentDefinition
    try {
      const reply = await store.save(sent)
      noteChangeBesideUndo('What was changed in an agent')
      const { foreign, id, path, source, version } = reply
      // Saving trims the texts. The draft keeps its spaces, because the person may still be typing.
      const { description, instructions, name } = sent
      const saved = { ...reply, description, instructions, name }
      if (text.value === snapshot) put(saved)
      // If the person has typed more while saving, keep the text and update only what belongs to the file.
      else put({ ...draft.value, foreign, id, path, source, version }, saved)
      overrules.value = false
      saveError.value = null
      serverHandleError.value = null
      followsName = false
      noteSaved(reply)
      return true
    } catch (error) {
      const { message, reason } = toFailure(error)
      saveError.value = message
      if (reason === 'agentFileChanged') await store.refresh().catch(() => {})
      else if (reason === 'wrongAgentHandle' && draft.value.handle === sent.handle)
        serverHandleError.value = message
      else toasts.add({ title: 'Could not save agent', description: message, color: 'error' })
      return false
    }
  }
  function noteSaved(reply: AgentDefinition): void {
    if (!isDisposed) return onSaved(reply)
    // The editor was closed during the first save. Remember the saved agent, or the next visit would create a second one.
    if (editor.editingAgentId === 'new' && editor.newDraft === opened)
      Object.assign(editor, { editingAgentId: reply.id, newDraft: null })
  }
  const opened = editor.newDraft

  async function flush(): Promise<boolean> {
    let isSaved = await save()
    while (isSaved && dirty.value && isSound.value) isSaved = await save()
    return isSaved && !isOpen.value
  }
  function reset(next: AgentDefinition): void {
    const { enabled, foreign, id, path } = draft.value
    // The version covers only the text of the file, so compare the other fields, too.
    const isKnown =
      next.id === id &&
      next.version === baseVersion.value &&
      next.path === path &&
      next.enabled === enabled &&
      next.foreign === foreign
    if (dirty.value || saving.value || isKnown) return
    put(next)
    followsName = false
  }
  async function settle(keep: 'draft' | 'file'): Promise<boolean> {
    const file = stored.value
    if (keep === 'file') {
      if (file) put(file)
      return true
    }
    const { version: _, ...rest } = draft.value
    const base = JSON.parse(baseline.value) as AgentDefinition
    // Saving is refused if the file has another version than the draft. Take over its version, so that the draft may replace it.
    put({ ...rest, version: file?.version }, { ...base, version: file?.version })
    overrules.value = !file
    saveError.value = null
    return await flush()
  }

  // Save at once when the window is closed. The delayed saving would come too late.
  useEventListener(window, 'pagehide', () => dirty.value && void save())

  let isDiscarded = false
  onScopeDispose(() => {
    isDisposed = true
    clearTimeout(timer)
    if (isDiscarded) return
    void flush().then(isSaved => {
      if (isSaved || !dirty.value) return
      // Keep changes that couldn't be saved, so that they are there when the agent is opened again.
      if (draft.value.id)
        editor.unsaved.set(draft.value.id, { draft: cloneAgent(draft.value), baseline: baseline.value })
      else if (editor.editingAgentId === 'new' && editor.newDraft === opened)
        editor.newDraft = cloneAgent(draft.value)
    })
  })

  return {
    draft,
    dirty,
    saving,
    saveError,
    nameError,
    handleError,
    conflict,
    status: computed(() => {
      if (saving.value || isWaiting.value) return 'Saving…'
      return dirty.value || !draft.value.id ? 'Unsaved' : 'Saved'
    }),
    settle,
    flush,
    reset,
    setName(name) {
      draft.value.name = name
      if (followsName) draft.value.handle = agentHandleFromName(name)
    },
    setHandle(handle) {
      followsName = false
      draft.value.handle = handle
    },
    discard: () => (isDiscarded = true),
  }
}
