/** What the guards remember of a session: signs that count only when they come again. */
export class SessionGuards {}
