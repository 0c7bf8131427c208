/** A file the user attached, kept beside its inlined data so that an evicted copy can be named and reloaded. */
export interface InlineAttachment {
  name: string;
  path: string;
  sizeBytes: number;
}

export interface SealedThought {
  text: string;
  /** By provider: it reads its own and no other. */
  seal: object;
}

interface SignedPart {
  /** Opaque mark of the model on its own parts; it has to go back with the part on every later call. */
  thoughtSignature?: string;
  /** What the model thought right before it. Some providers want that back, too. */
  _thoughts?: SealedThought[];
}

export interface TextPart extends SignedPart {
  text: string;
}

export interface InlineDataPart extends SignedPart {
  /** `data` is base64. */
  inlineData: { mimeType: string; data: string };
  _attachment?: InlineAttachment;
  /** What the picture shows, where several come together; the model reads it right before. */
  _caption?: string;
}

export interface FunctionCallPart extends SignedPart {
  functionCall: { name: string; args: Record<string, unknown>; id?: string };
}

export interface FunctionResponsePart extends SignedPart {
  functionResponse: {
    name: string;
    response: Record<string, unknown>;
    /** The id of the call it answers. */
    id?: string;
    parts?: InlineDataPart[];
  };
}

/** Exactly one kind of content a part; tell the kinds apart by the key that is present. */
export type TracePart = TextPart | InlineDataPart | FunctionCallPart | FunctionResponsePart;

/** One item of an agent's conversation with the model; tool answers are `user` entries too. */
export interface TraceEntry {
  role: 'user' | 'model';
  parts: TracePart[];
  /** The entry tells what was, as results and the markers of completed turns do, and is never rewritten. */
  _priorTurnHistory?: boolean;
  /** The entry states the task of a turn that waits for the user, so it outlives the clean-up between turns. */
  _pausedTurnObjective?: boolean;
  /** On the entry that opens a user's turn: the `timestamp` of the chat message that opened it. */
  _userTurnAt?: number;
}
