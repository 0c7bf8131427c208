/** The replies that the agent's own notices ask for. The whole message, so that a mere mention lets nothing through. */
const GO_ON = /^(?:(?:continue|proceed|resume)(?: anyway)?|override|(?:test|run|go|do)(?: it)? anyway)$/;

export const asksToGoOn = (text: string): boolean =>
  GO_ON.test(text.toLowerCase().replace(/^[\s"“]+|[\s.!"”]+$/g, ''));
