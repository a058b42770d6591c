import { APP_LINK_PREFIX } from '@shared/app-links.ts'

/** The last argument that is an `orvo:` link. */
export function findAppLinkInArgv(argv: string[]): string | null {
  return argv.findLast(argument => argument.toLowerCase().startsWith(APP_LINK_PREFIX)) ?? null
}

/** Queues links until a page listens, so that each is delivered exactly once, even if the page reloads. */
export class AppLinkRelay {
  private pending: string[] = []
  private listening = false

  constructor(private readonly deliver: (link: string) => boolean) {}

  push(link: string): void {
    if (!this.listening || !this.deliver(link)) this.pending.push(link)
  }
  takePending(): string[] {
    this.listening = true
    return this.pending.splice(0)
  }
  /** Called when the page reloads and has to subscribe again. */
  reset(): void {
    this.listening = false
  }
}
