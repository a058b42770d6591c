import { APP_LINK_PREFIX } from '@shared/app-links.ts'

/** The last argument that is a link into the application. */
export function findAppLinkInArgv(argv: string[]): string | null {
  return argv.findLast(argument => argument.toLowerCase().startsWith(APP_LINK_PREFIX)) ?? null
}

/** Keeps links until a page listens, so that each arrives exactly once, over a reload too. */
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
  /** The page is loaded anew and has to ask again. */
  reset(): void {
    this.listening = false
  }
}
