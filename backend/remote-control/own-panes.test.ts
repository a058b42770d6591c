/*
 * One terminals service serves two callers here, the desktop and a device called phone, and both
 * use the pane id a. Calls of the device go through namePanes before the handler and callPanes
 * after it, and its events through callPanesOfEvent, so ids are renamed on the way in and back.
 * The test checks that neither caller replaces, starts or drops the pane of the other.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { Client } from '../clients.ts'
import { type Handler, openBackend } from '../service.ts'
import { createTerminalsService } from '../terminals/terminals-service.ts'
import { callPanes, callPanesOfEvent, namePanes } from './own-panes.ts'

test("a device that shows something else in a pane of the same name doesn't change the desktop's pane", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'panes-'))
  vi.stubEnv('ORVO_DATA', folder)
  const backend = openBackend(() => {})
  const service = createTerminalsService(backend)
  const told: unknown[] = []
  const phone: Client = { device: 'phone' }
  backend.connect(phone, (event, payload) => {
    if (event !== 'terminal:state') return
    // The service knows the phone's pane as device:phone:a, which comes back as a. The desktop's a
    // would be told as elsewhere:a.
    const { state } = callPanesOfEvent('phone', event, payload as never) as {
      state: { paneId: string; key: string }
    }
    told.push([state.paneId, state.key])
  })
  // The service works on the backend, so it is closed first, and the folder goes last.
  onTestFinished(async () => {
    await service.close!()
    backend.close()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true, force: true })
  })
  async function ask<N extends CommandName>(
    name: N,
    payload: CommandPayload<N>,
    from?: Client,
  ): Promise<CommandResult<N>> {
    const handler = service.handlers[name] as Handler<N>
    if (!from) return (await handler(payload)) as CommandResult<N>
    const named = namePanes(from.device!, name, payload) as CommandPayload<N>
    return callPanes(from.device!, name, await handler(named, from)) as CommandResult<N>
  }
  const show = (command: string, from?: Client) =>
    ask(
      'ensure_terminal_pane',
      { request: { paneId: 'a', binding: { kind: 'customScript', command, cwd: folder } } },
      from,
    )
  const panes = async (from?: Client) =>
    (await ask('list_terminal_pane_states', null, from)).map(({ paneId, key }) => [paneId, key])

  const { key } = await show('true')
  const other = await show('false', phone)
  expect(other.paneId).toBe('a')
  expect(await panes()).toContainEqual(['a', key])
  // The desktop's id lacks the beginning device:phone:, so the phone sees it marked as foreign.
  expect(await panes(phone)).toEqual([
    ['elsewhere:a', key],
    ['a', other.key],
  ])
  await ask('start_terminal_panes', { paneIds: ['a'] }, phone)
  expect(told).toContainEqual(['a', other.key])
  // This drops device:phone:a, so the desktop's pane has to be the one that is left.
  await ask('drop_terminal_pane', { paneId: 'a' }, phone)
  expect(await panes()).toEqual([['a', key]])
})
