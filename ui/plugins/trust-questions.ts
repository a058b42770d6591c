import type { OpenTrustQuestion } from '@shared/contract/git.ts'
import { shallowRef } from 'vue'
import { listWords } from '@/model/app/texts/formats.ts'
import {
  getActivePlatformAdapter,
  invokeBackend,
  subscribeBackendEvent,
  useToastQueue,
} from '@/platform/backend-bridge.ts'
import { askConfirmation, type ConfirmationOptions } from '@/store/app/confirmation.ts'
import { isLocalDesktopHost } from '@/store/app/open-local.ts'

const describe = ({ fork, name, others, servers }: OpenTrustQuestion): ConfirmationOptions => ({
  ...(servers.length
    ? {
        title: `Use the MCP ${servers.length > 1 ? 'servers' : 'server'} ${listWords(servers)} of ${name}?`,
        description:
          "An MCP server in a project's files is a program that runs with your rights whenever Claude Code starts there. Your answer also counts in a terminal.",
        confirmLabel: 'Use',
        cancelLabel: "Don't use",
      }
    : {
        title: `Trust the files of ${fork ?? name}?`,
        description: [
          ...(fork ? ['Somebody else may have written them.'] : []),
          'An agent, a script, a terminal or a hook that works in their folder may run whatever they say, with your rights. You can read them without trusting them.',
          ...(others.length ? [`“Trust all” also answers for ${listWords(others)}.`] : []),
        ].join(' '),
        confirmLabel: 'Trust',
        ...(others.length && { secondaryLabel: 'Trust all' }),
        cancelLabel: "Don't trust",
      }),
  confirmColor: 'error',
  needsAnswer: true,
  comesUnasked: true,
})

/** Asks before something runs files that others may have written. Phones only tell that the computer waits for an answer. */
export function installTrustQuestions(): void {
  const open = shallowRef<readonly OpenTrustQuestion[]>([])
  const seen = new Set<string>()
  let last: Promise<unknown> = Promise.resolve()
  async function ask(question: OpenTrustQuestion): Promise<void> {
    const { id } = question
    const options = describe(question)
    if (!isLocalDesktopHost())
      return void useToastQueue().add({
        title: options.title,
        description: "Answer in Orvo's window on the computer. Until then, nothing starts there.",
        icon: 'i-lucide-shield',
        color: 'warning',
      })
    const isOpen = () => open.value.some(one => one.id === id)
    if (!isOpen()) return
    const answer = await askConfirmation(options, () => (isOpen() ? options : null))
    if (!isOpen()) return
    const isTrusted = answer !== false
    await invokeBackend('answer_trust_question', { id, isTrusted, withOthers: answer === 'secondary' })
  }
  function show(questions: readonly OpenTrustQuestion[]): void {
    open.value = questions
    for (const question of questions) {
      if (seen.has(question.id)) continue
      seen.add(question.id)
      last = last.then(() => ask(question)).catch(() => {})
    }
  }
  void subscribeBackendEvent('git:trust-questions', ({ questions }) => show(questions))
  // A question may be older than this page.
  getActivePlatformAdapter().connectivity.onReady(
    () => void invokeBackend('list_trust_questions').then(show, () => {}),
  )
}
