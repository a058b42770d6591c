import type { Editor } from '@tiptap/core'
import { type Ref, ref } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface GoalEditorState {
  goalEditorOpen: Ref<boolean>
  goalEditorObjective: Ref<string>
  /** Whether a goal is being started or changed. Further changes are ignored meanwhile. */
  goalPending: Ref<boolean>
  /** With `isFresh`, as after "/goal" in the composer, the editor is empty. Otherwise it contains the current goal. */
  openGoalEditor: (isFresh: boolean) => void
  submitGoal: (objective: string) => Promise<void>
  changeGoal: (verb: 'pause' | 'resume' | 'end') => Promise<void>
}

export function useGoalEditorState(options: {
  sessionKey: () => string
  session: () => PageAiSession | undefined
  getEditor: () => Editor | undefined
  submitComposer: () => unknown
}): GoalEditorState {
  const store = useVelmora()
  const goalEditorOpen = ref(false)
  const goalEditorObjective = ref('')
  const goalPending = ref(false)
  let isFromComposer = false

  async function run(work: () => Promise<unknown>): Promise<void> {
    goalPending.value = true
    await work().finally(() => (goalPending.value = false))
  }
  return {
    goalEditorOpen,
    goalEditorObjective,
    goalPending,
    openGoalEditor(isFresh) {
      isFromComposer = isFresh
      goalEditorObjective.value = isFresh ? '' : (options.session()?.goal?.objective ?? '')
      goalEditorOpen.value = true
    },
    async submitGoal(objective) {
      if (goalPending.value) return
      if (!isFromComposer)
        return run(async () => {
          if (await store.startAiThreadGoal(options.sessionKey(), objective)) goalEditorOpen.value = false
        })
      const editor = options.getEditor()
      if (!editor) return
      // The composer already contains "/goal" and perhaps attachments, so add the objective behind that.
      const lines = ` ${objective}`
        .split('\n')
        .flatMap((text, index) => [
          ...(index ? [{ type: 'hardBreak' }] : []),
          ...(text ? [{ type: 'text', text }] : []),
        ])
      editor.chain().focus('end').insertContent(lines).run()
      goalEditorOpen.value = false
      options.submitComposer()
    },
    async changeGoal(verb) {
      const goal = options.session()?.goal
      if (!goal || goalPending.value) return
      await run(() => store.changeAiThreadGoal(options.sessionKey(), goal.id, verb))
    },
  }
}
