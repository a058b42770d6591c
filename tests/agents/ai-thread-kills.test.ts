/*
 * Kills backends with `SIGKILL` at random moments and checks that threads survive it. Each round
 * starts a backend on the same data folder, compares the reloaded thread with what the client saw
 * before the last kill, sends two prompts and kills again. The last round finishes a prompt
 * normally to show that the thread still works.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { startAgentBackend, textOfTurn, ThreadClient } from '../support/thread-client.ts'

/**
 * Per thread; the four threads together make a hundred.
 */
const KILLS = 25
const SCENES = ['edit', 'say', 'long']

/** Everything that was displayed must be stored, and every accepted prompt exactly once. */
function checkKept(shown: AiSessionView | undefined, view: AiSessionView, taken: readonly string[]): void {
  for (const [index, turn] of (shown?.turns ?? []).entries()) {
    // A prompt that the agent hadn't started to answer is queued again.
    if (index >= view.turns.length) {
      assert(turn.role === 'user' || !turn.items.length)
      continue
    }
    assert.equal(view.turns[index]!.id, turn.id)
    // The stored text may be longer than the displayed one, because a part can be saved before it
    // reaches the client.
    assert(textOfTurn(view, index).startsWith(textOfTurn(shown!, index)))
    assert(view.turns[index]!.items.length >= turn.items.length)
  }
  const texts = view.turns.map((_, index) => textOfTurn(view, index))
  texts.push(...view.queuedPrompts.map(({ text }) => text))
  // A count of 0 is a lost prompt, 2 one that was both answered and queued again.
  for (const prompt of taken) assert.equal(texts.filter(text => text === prompt).length, 1, prompt)
  assert(!view.turns.some(({ streaming }) => streaming))
  assert(['ready', 'awaiting-input'].includes(view.status))
}

/** Uses a thread with many backends, each killed at a random moment; returns how often a turn was running. */
async function talkThroughKills(folder: string, agentId: string): Promise<number> {
  mkdirSync(folder)
  const taken: string[] = []
  let shown: AiSessionView | undefined
  let busy = 0
  for (let kill = 0; ; kill++) {
    const backend = await startAgentBackend(join(folder, 'data'))
    const thread = await ThreadClient.open(backend, { agentId, cwd: folder, threadId: 'thread' })
    checkKept(shown, thread.follow(), taken)
    // Rounds 0 to 24 end in a kill, round 25 ends here. The queue is emptied so that the final
    // prompt doesn't wait behind old ones.
    if (kill === KILLS) {
      for (const { id } of thread.view!.queuedPrompts)
        await backend.invoke('mutate_ai_session_queue', {
          threadId: 'thread',
          action: { kind: 'remove', id },
        })
      await thread.send('say the end')
      const end = await thread.idle()
      assert(end.turns.some((_, index) => textOfTurn(end, index) === 'say the end'))
      await backend.end()
      return busy
    }
    const talk = async () => {
      for (const text of [`${SCENES[kill % 3]} N.md ${kill}`, `say queued ${kill}`]) {
        await thread.send(text)
        // Noted only after `send` has returned. A prompt cut off by the kill may be stored or not,
        // so it isn't checked.
        taken.push(text)
      }
    }
    // Not awaited, so that the kill can also hit a prompt while it is being sent.
    void talk()
    await sleep(Math.random() * 500)
    await backend.end('SIGKILL')
    shown = thread.follow()
    if (shown.turns.at(-1)?.streaming) busy++
  }
}

test('after a hundred kills threads have kept everything that was displayed, and continue', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-kills-'))
  try {
    const agents = ['scripted', 'scripted', 'small', 'small']
    const busy = await Promise.all(agents.map((agent, i) => talkThroughKills(join(folder, `${i}`), agent)))
    // Fewer interruptions wouldn't test anything.
    expect(busy.reduce((all, one) => all + one)).toBeGreaterThan(30)
  } finally {
    await removeFolder(folder)
  }
})
