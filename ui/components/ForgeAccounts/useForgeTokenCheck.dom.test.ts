/*
 * Runs the token check inside a small mounted app, with the real flow and mocked calls to the
 * forge. Each test pastes a token, controls the answer, and then reads the form, the flow and the
 * calls that were made.
 */
import type { ForgeAccountCheck } from '@shared/pull-requests/forge-accounts.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick } from 'vue'
import { createAccountAddFlow, type AccountAddFlow } from './account-add-flow.ts'
import { type ForgeTokenCheck, useForgeTokenCheck } from './useForgeTokenCheck.ts'

const ORIGIN = { forge: 'gitlab', instance: 'git.acme.org' }
const forges = {
  loadForgeTokenHint: vi.fn(),
  checkForgeAccount: vi.fn(),
  recheckForgeAccount: vi.fn(),
  addCheckedForgeAccount: vi.fn(),
  discardForgeAccountCheck: vi.fn(),
}
// Vitest hoists this above the imports. `forges` is read when `useForges` is called, by which time
// it is initialised.
vi.mock('@/store/forges/forges-area.ts', () => ({ useForges: () => forges }))

/**
 * `ok` says that the call went through. The check in it can still have a status such as
 * 'unreachable'.
 */
const checked = (checkId: string, status: ForgeAccountCheck['status'] = 'ok') => ({
  ok: true,
  value: { checkId, status, missingScopes: [], grantedScopes: null, login: 'ann' },
})
let flow: AccountAddFlow
let form: ForgeTokenCheck
const close = vi.fn()
beforeEach(async () => {
  // This also removes mocked results, so the hint has to be set again below.
  vi.resetAllMocks()
  forges.loadForgeTokenHint.mockResolvedValue({ secretKind: 'token', scopes: ['api'], prefilled: false })
  // A child component, since `inject` doesn't find what the same component provides.
  const Step = {
    setup() {
      form = useForgeTokenCheck(ORIGIN)
      return () => null
    },
  }
  const app = createApp({
    setup() {
      flow = createAccountAddFlow(ORIGIN, close)
      return () => h(Step)
    },
  })
  app.mount(document.createElement('div'))
  // Lets the hint arrive. Without it a pasted token would stay in the field unchecked.
  await new Promise(resolve => setTimeout(resolve))
  return () => app.unmount()
})

test('a pasted token is checked at once, not kept in the page, and added after a confirmation', async () => {
  forges.checkForgeAccount.mockResolvedValue(checked('a'))
  forges.addCheckedForgeAccount.mockResolvedValue({ ok: true, value: null })
  const pasted = form.pasteValue(' secret ')
  // The field is emptied before the first wait, so this holds before the answer is there.
  expect(form.token.value).toBe('')
  await pasted
  expect(forges.checkForgeAccount).toHaveBeenCalledWith({ ...ORIGIN, token: 'secret' })
  // The button is updated by a watcher, which runs after the current code.
  await nextTick()
  expect(flow.primary.value).toMatchObject({ label: 'Add account', disabled: false })
  await flow.primary.value!.run()
  expect(close).toHaveBeenCalledWith(true)
})

test('an answer is dropped if the token was edited meanwhile', async () => {
  let answer: (value: unknown) => void = () => {}
  forges.checkForgeAccount.mockReturnValue(new Promise(resolve => (answer = resolve)))
  const pasted = form.pasteValue('old')
  // Pasting and emptying the field raise the turn to 1 and 2, and the check takes 3. This edit
  // makes it 4, so the answer for 3 is dropped.
  form.token.value = 'n'
  answer(checked('late'))
  await pasted
  expect(flow.check.value).toBeNull()
  expect(form.checking.value).toBe(false)
  expect(forges.discardForgeAccountCheck).toHaveBeenCalledWith('late')
})

test('error messages of a forge never contain the token', async () => {
  forges.checkForgeAccount.mockResolvedValue({ ok: false, error: 'Bad header: Bearer secret' })
  await form.pasteValue('secret')
  expect(form.error.value).toBe('The forge refused this token.')
})

test('after a failed connection, the check is repeated without sending the token again', async () => {
  forges.checkForgeAccount.mockResolvedValue(checked('a', 'unreachable'))
  forges.recheckForgeAccount.mockResolvedValue(checked('a'))
  await form.pasteValue('secret')
  expect(form.error.value).toBe('git.acme.org did not respond.')
  await form.retry()
  expect(forges.recheckForgeAccount).toHaveBeenCalledWith('a')
  expect(form.error.value).toBeNull()
  // Closing ends the step, which discards the check that was not used.
  flow.close(false)
  expect(forges.discardForgeAccountCheck).toHaveBeenCalledWith('a')
})
