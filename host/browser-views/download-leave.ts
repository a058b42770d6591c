/*
 * Decides whether a page may give the person a file, and remembers the answers by source. mayGive
 * resolves at once if the view isn't seen, the guest allows it or the source has an answer;
 * otherwise it stays pending until answer is called.
 */
import type { GuestPage } from '../runtime/index.ts'

export const sourceOf = (url: string): string => (URL.canParse(url) && new URL(url).host) || 'This page'

/** A page could fill the disk with downloads that nobody requested, so the person is asked from the second one on. */
export class DownloadLeave {
  private readonly answers = new Map<string, boolean>()
  private readonly waiting: { source: string; settle: (may: boolean) => void }[] = []

  constructor(
    private readonly guest: Pick<GuestPage, 'mayGiveFile' | 'state'>,
    private readonly isSeen: boolean,
    private readonly ask: (source: string) => void,
  ) {}

  async mayGive(): Promise<boolean> {
    if (!this.isSeen) return false
    if (this.guest.mayGiveFile()) return true
    const source = sourceOf(this.guest.state().url)
    const known = this.answers.get(source)
    if (known !== undefined) return known
    return new Promise(settle => {
      this.waiting.push({ source, settle })
      // Only the first waiting request asks. Later ones join the list, and one answer settles them
      // all, even those from another source.
      if (this.waiting.length === 1) this.ask(source)
    })
  }
  answer(may: boolean): void {
    for (const { settle, source } of this.waiting.splice(0)) {
      this.answers.set(source, may)
      settle(may)
    }
  }
}
