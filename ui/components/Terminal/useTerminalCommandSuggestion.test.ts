/*
 * Plays one conversation of the command suggestion dialog against a fake backend: two prompts, a
 * third with terminal output, then a run, a close during a request, an empty answer and a close by
 * Escape. The steps build on each other, because history, output and kept prompt live in the one
 * `talk` object. The backend's recorded calls show what was sent along each time.
 */
import { expect, test, vi } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

test('earlier prompts and added output are sent along until the dialog closes, and an answer after that is dropped', async () => {
  const backend = new FakeBackend()
  const store = await backend.openPage()
  await store.init()
  const { useTerminalCommandSuggestion } = await import('./useTerminalCommandSuggestion.ts')
  const run = vi.fn(() => true)
  const context = { cwd: '/shop', projectRoot: null, currentInput: '' }
  const talk = useTerminalCommandSuggestion({
    readContext: () => context,
    readOutput: async () => '$ pass show bank\nhorse',
    run,
    onClosed: () => {},
    onError: () => {},
  })
  const command = 'generate_terminal_command_suggestion'
  // The answer is dirty on purpose: an escape character, a direction override, a carriage return,
  // empty lines and a tab. For the prompt `one`, cleaning leaves `echo one[201~`, a line break and
  // ` ls`.
  backend.answers[command] = ({ userPrompt }: { userPrompt: string }) =>
    `echo ${userPrompt}\x1b[201~\u202e\r\n\n\n\tls`
  async function ask(prompt: string): Promise<void> {
    talk.currentPrompt.value = ` ${prompt} `
    talk.submitPrompt()
    await expect.poll(() => talk.status.value).not.toBe('loading')
  }
  const asked = () => backend.calls.filter(([name]) => name === command).map(([, payload]) => payload)

  talk.open()
  // The prompt is empty once trimmed, so no request goes out. That is why only two calls are
  // expected after `two`.
  await ask(' ')
  expect(talk.status.value).toBe('input')
  await ask('one')
  talk.requestModification()
  await ask('two')
  const history = [{ prompt: 'one', command: 'echo one[201~\n ls' }]
  expect(asked()).toMatchObject([{ history: [] }, { history, userPrompt: 'two', context }])
  // A command may have printed a password. So its output is sent only after the person has added and seen it.
  talk.requestModification()
  talk.addOutput()
  await expect.poll(() => talk.output.value).toContain('horse')
  await ask('three')
  const sent = ['', '', talk.output.value].map(recentOutput => ({ context: { recentOutput } }))
  expect(asked()).toMatchObject(sent)
  talk.confirmCommand()
  expect(run).toHaveBeenCalledExactlyOnceWith('echo three[201~\n ls')

  talk.open()
  // The answer to `late` is held back until the dialog has been closed and opened again. Closing
  // raises the request counter, so the answer no longer matches and must not enter the new
  // history.
  const release = backend.hold(command)
  talk.currentPrompt.value = 'late'
  talk.submitPrompt()
  talk.close()
  talk.open()
  release()
  await ask('next')
  expect(asked().at(-1)).toMatchObject({ history: [], context: { recentOutput: '' } })
  expect(talk.generatedCommand.value).toBe('echo next[201~\n ls')

  backend.answers[command] = () => ' '
  await ask('nothing')
  expect(talk).toMatchObject({
    status: { value: 'error' },
    error: { value: 'Agent returned an empty command.' },
  })

  // If the dialog is closed by Escape, its prompt is there again the next time, also after an error.
  talk.leave()
  talk.open()
  // Submitting had emptied the current prompt, so leaving falls back on the last one sent. Opening
  // uses up the kept prompt, and a plain close keeps none, so the next opening starts empty.
  expect(talk.currentPrompt.value).toBe('nothing')
  talk.close()
  talk.open()
  expect(talk.currentPrompt.value).toBe('')
})
