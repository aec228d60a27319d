/** The id of the event that a request creates, so that a retry names the same event. */
export const createdEventId = (request: string): string => `h${request.replaceAll('-', '').toLowerCase()}`
