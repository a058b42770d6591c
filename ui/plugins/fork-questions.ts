import type { OpenForkQuestion } from '@shared/contract/git.ts'
import { shallowRef } from 'vue'
import {
  getActivePlatformAdapter,
  invokeBackend,
  subscribeBackendEvent,
  useToastQueue,
} from '@/platform/backend-bridge.ts'
import { askConfirmation, type ConfirmationOptions } from '@/store/app/confirmation.ts'
import { isLocalDesktopHost } from '@/store/app/open-local.ts'

const describe = (fork: string): ConfirmationOptions => ({
  title: `Trust the files of ${fork}?`,
  description:
    'Somebody else wrote them. An agent, a script, a terminal or a hook that works in their folder may run whatever they say, with your rights. To read the changes, you need not trust them.',
  confirmLabel: 'Trust',
  cancelLabel: "Don't trust",
  // The question may appear while the person types, so Enter must not answer it with yes.
  confirmColor: 'error',
  needsAnswer: true,
})

/** Asks before something runs files that came from a fork. Phones only tell that the computer waits for an answer. */
export function installForkQuestions(): void {
  const open = shallowRef<readonly OpenForkQuestion[]>([])
  const seen = new Set<string>()
  let last: Promise<unknown> = Promise.resolve()
  async function ask({ fork, id }: OpenForkQuestion): Promise<void> {
    if (!isLocalDesktopHost())
      return void useToastQueue().add({
        title: `Do you trust the files of ${fork}?`,
        description: "Answer in Orvo's window on the computer. Until then, nothing starts there.",
        icon: 'i-lucide-shield',
        color: 'warning',
      })
    const options = describe(fork)
    const isOpen = () => open.value.some(question => question.id === id)
    if (!isOpen()) return
    const answer = await askConfirmation(options, () => (isOpen() ? options : null))
    if (isOpen()) await invokeBackend('answer_fork_question', { id, isTrusted: answer === true })
  }
  function show(questions: readonly OpenForkQuestion[]): void {
    open.value = questions
    for (const question of questions) {
      if (seen.has(question.id)) continue
      seen.add(question.id)
      last = last.then(() => ask(question)).catch(() => {})
    }
  }
  void subscribeBackendEvent('git:fork-questions', ({ questions }) => show(questions))
  // A question may be older than this page.
  getActivePlatformAdapter().connectivity.onReady(
    () => void invokeBackend('list_fork_questions').then(show, () => {}),
  )
}
