import { endsWithinSequence } from '@shared/terminals/shorten-output.ts'

/** Full-screen programs and back, the rows that scroll, and a full reset. */
const CHANGES = /\x1b(?:\[\?([\d;]+)([hl])|\[([\d;]*)r|c)/g
const ALTERNATE = /(?:^|;)(?:47|1047|1049)(?:;|$)/

/** Follows how a view stands by what it was sent, as far as it decides whether lines run through it and are gone. */
export class ViewScreen {
  private isAlternate = false
  private hasMargins = false
  /** The beginning of a sequence whose end is still to come. */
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
