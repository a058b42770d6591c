/** A value that goes on to the page as the text it came in, which may be megabytes. */
export class JsonText {
  constructor(readonly text: string) {}
}
