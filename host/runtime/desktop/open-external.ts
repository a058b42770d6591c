import { openBySystem } from '@system/opening.ts'

/** Opens an address with the person's own browser. The caller has checked what kind of address it is. */
export async function openExternal(url: string): Promise<void> {
  if (!(await openBySystem(url))) throw new Error(`No browser was found that opens ${url}.`)
}
