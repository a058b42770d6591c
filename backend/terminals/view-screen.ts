import { endsWithinSequence } from '@shared/terminals/shorten-output.ts'

/** Matches sequences that begin or end a full screen, set the margins for scrolling, or reset everything. */
const CHANGES = /\x1b(?:\[\?([\d;]+)([hl])|\[([\d;]*)r|c)/g
const ALTERNATE = /(?:^|;)(?:47|1047|1049)(?:;|$)/

/**
 * Follows the state of a view's screen by the output that is sent to it. Tells if new lines make old ones scroll out of the view.
 */
export class ViewScreen {
  private isAlternate = false
  private hasMargins = false
  /** Beginning of an escape sequence whose end hasn't been sent yet. */
  private open = ''

  get scrollsThrough(): boolean {
    return !this.isAlternate && !this.hasMargins && !this.open
  }

  note(bytes: Buffer): void {
    if (!this.open && !bytes.includes(27)) return
    const text = this.open + bytes.toString('latin1')
    for (const [, modes, state, margins] of text.matchAll(CHANGES)) {
      if (modes === undefined) this.hasMargins = /[1-9]/.test(margins ?? '')
      else if (ALTERNATE.test(modes)) this.isAlternate = state === 'h'
    }
    const isOpen = endsWithinSequence(bytes, this.open !== '')
    this.open = isOpen ? text.slice(text.lastIndexOf('\x1b')).slice(0, 100) : ''
  }
}
