/** A JSON value that is forwarded to the page without parsing it, as it may be megabytes. */
export class JsonText {
  constructor(readonly text: string) {}
}
