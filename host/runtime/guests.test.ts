/*
 * Drives `GuestPages` through an in-memory pipe with scripted answers. Targets are announced once
 * on the root session, and from then on only the polling with `Target.getTargetInfo` can reveal
 * what became of them.
 */
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type BrowserPipe, BrowserSession, type Params } from './browser/browser-pipe.ts'
import { GuestPages } from './guests.ts'

test("a page is found also if its frame attaches it late, which the browser doesn't report", async () => {
  // Each poll takes one type off the list. `shown` becomes a webview at the third look, while
  // `closed` runs out at its second and fails like a target that is gone.
  const types = new Map([
    ['shown', ['other', 'other', 'webview']],
    ['closed', ['other']],
  ])
  const answers: Record<string, (params: { targetId: string }) => unknown> = {
    'Target.getTargetInfo': ({ targetId }) => {
      const type = types.get(targetId)!.shift()
      if (!type) throw new Error('No target with given id found')
      return { targetInfo: { targetId, type } }
    },
    'Page.getNavigationHistory': () => ({ currentIndex: 0, entries: [] }),
  }
  const attached: string[] = []
  const pipe = {
    async attach(targetId) {
      attached.push(targetId)
      return pipe.root
    },
    forward({ method, params }, answered) {
      try {
        // Methods without a scripted answer succeed with an empty result.
        answered({ result: (answers[method!]?.(params as never) ?? {}) as Params })
      } catch (error) {
        answered({ error: { code: 0, message: String(error) } })
      }
    },
  } as Pick<BrowserPipe, 'attach' | 'forward'> as BrowserPipe & { root: BrowserSession }
  // The session needs the pipe and the pipe needs its root, so the root is added afterwards.
  Object.assign(pipe, { root: new BrowserSession(pipe) })
  const guests = new GuestPages(pipe, join(tmpdir(), 'orvo-guests'))
  const met = new Promise<number>(resolve => guests.onGuest(({ id }) => resolve(id)))

  for (const [targetId, id] of Object.entries({ closed: 16, shown: 17 })) {
    const targetInfo = { targetId, type: 'other', url: `about:blank#g${id},persist:browser` }
    pipe.root.take({ method: 'Target.targetCreated', params: { targetInfo } })
  }
  // The promise keeps the first id reported, so adopting `closed` earlier would give 16.
  expect(await met).toBe(17)
  expect(attached).toEqual(['shown'])
})
