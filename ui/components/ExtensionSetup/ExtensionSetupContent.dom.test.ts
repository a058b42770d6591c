/*
 * Mounts the setup dialog on a fake backend and follows a typed token through two attempts to
 * finish. The fake refuses one value and records the others in `done`, in the order in which they
 * arrive. That one list therefore shows both what was applied and whether finishing came after it.
 */
import type { InstalledExtension } from '@shared/extensions/installed.ts'
import type { ExtensionSetupDraft } from '@shared/extensions/settings.ts'
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

test('finishing the setup applies a typed token; if that fails, the setup stays open', async () => {
  const backend = new FakeBackend()
  await (await backend.openPage()).init()
  const token = { key: 'token', label: 'Token', type: 'string', secret: true, scope: 'global' } as const
  const draft: ExtensionSetupDraft = {
    draftId: 'd',
    schema: { global: [token], account: [] },
    config: { values: {}, accounts: [], links: [], secrets: {} },
    projects: [],
    ready: false,
  }
  const done: unknown[] = []
  backend.answers.extensions_setup_open = () => ({ token: 'frame' })
  // Requests without arguments pass through unrecorded, so `done` holds just submitted values and
  // the final entry.
  backend.answers.extensions_setup_action = ({ args }) => {
    if ((args as { value?: string } | null)?.value === 'refused') throw new Error('No such token.')
    if (args) done.push(args)
    return draft
  }
  backend.answers.extensions_setup_finish = () => void done.push('finished')
  const { default: ExtensionSetupContent } = await import('./ExtensionSetupContent.vue')
  const extension = {
    installationId: 'x',
    setup: { kind: 'schema', fields: [token] },
  } as unknown as InstalledExtension
  const setup = mount(ExtensionSetupContent, { props: { extension }, attachTo: document.body })
  onTestFinished(() => setup.unmount())
  // The field appears once the fake has answered with the draft, which happens after mounting.
  await expect.poll(() => setup.find('[aria-label="Replace Token"]').exists()).toBe(true)
  await setup.get('[aria-label="Replace Token"]').trigger('click')
  const finish = () => setup.get('[aria-label="Finish extension setup"]').trigger('click')
  await setup.get('input').setValue('refused')
  await finish()
  await expect.poll(() => setup.find('[role=alert]').exists()).toBe(true)
  // Neither the value nor 'finished' was recorded, so the failed action kept the finish request
  // from being sent.
  expect(done).toEqual([])
  expect(setup.get('input').element.value).toBe('refused')
  await setup.get('input').setValue('s3cret')
  await finish()
  // The order matters here: the token has to reach the backend before the setup is finished.
  await expect.poll(() => done).toEqual([{ scope: 'global', key: 'token', value: 's3cret' }, 'finished'])
})
