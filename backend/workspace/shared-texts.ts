import type { Backend } from '../service.ts'

type Texts = Readonly<Record<string, string>>

/** Keeps texts that the person hasn't sent yet, such as drafts of comments, and shares them between all windows and phones. */
export function createSharedTexts(
  backend: Pick<Backend, 'database'>,
  place: readonly [folder: string, name: string],
  {
    fromPages,
    tell,
  }: {
    /** Finds unsent texts in the state of a page, where earlier versions stored them. */
    fromPages: (page: Readonly<Record<string, unknown>>) => Texts
    tell: (change: { key: string; text: string }) => void
  },
) {
  // Reads the texts only when they are needed, because the database may have to be repaired before.
  const list = (): Texts => {
    const { documents } = backend.database
    const pages = () => documents.list<Record<string, unknown>>('ui').map(fromPages).reverse()
    return documents.get<Texts>(...place) ?? Object.assign({}, ...pages())
  }
  return {
    list,
    /**
     * Changes a text. If it was changed elsewhere meanwhile (and isn't `over` any more), the newer text stays, and is returned.
     */
    update: ({ key, text, over }: Record<'key' | 'text' | 'over', string>): string | null => {
      const { [key]: stands = '', ...others } = list()
      if (stands === text) return null
      if (stands !== over) return stands
      backend.database.documents.put(...place, text ? { ...others, [key]: text } : others)
      tell({ key, text })
      return null
    },
  }
}
