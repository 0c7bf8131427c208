// The result of a tool as models read it. The conversation keeps all of it, since guards and gates read it there.
import { type FunctionResponsePart, isRecord } from '@zorvanta/shared-types';
import type { ModelToolResultPart } from '../llm/modelClient.ts';
import { EARLIER_PAGE_NOTE } from './earlierPage.ts';
import { tellOutline } from './toldOutline.ts';
import { wellFormed } from './wellFormed.ts';

type Response = FunctionResponsePart['functionResponse']['response'];
type Output = ModelToolResultPart['output'];

/** Where the agent is, from result to result: the address is told when it is another one. */
export class Place {
  #url: unknown;

  tell(response: Response): Output {
    const { url } = isRecord(response) ? response : {};
    const isKnown = url !== undefined && url === this.#url;
    this.#url = url ?? this.#url;
    const short = shorten(response, isKnown ? withoutUrl : withUrl);
    return 'page' in short ? { type: 'text', value: short.facts + short.page } : short;
  }
}

/** Joined anew for each request: of an earlier page, the conversation holds this very text. */
interface TextWithPage {
  /** With all that stands before the page. */
  facts: string;
  page: string;
}

/** Results do not change once they are stored, but are sent again with every request. */
type Shortened = WeakMap<object, Output | TextWithPage>;
const withUrl: Shortened = new WeakMap();
const withoutUrl: Shortened = new WeakMap();

/** An earlier page that stands in the conversation as models have read it last. */
export const AS_SENT = 'as sent';

/** Once nobody needs the longer text any more from which models are told of an earlier page. */
export function keepAsSent({ functionResponse }: FunctionResponsePart): void {
  const { response } = functionResponse;
  if (response?.isEarlierPage !== true) return;
  const sent = withUrl.get(response) ?? withoutUrl.get(response);
  if (sent && 'page' in sent)
    functionResponse.response = { ...response, pageSnapshot: sent.page, isEarlierPage: AS_SENT };
}

/**
 * Leaves out what only the runtime needs: which write a plan may name, what kind of outline this is, the way to an address
 * (a note tells of surprises), that all went well, all that is not so of a clicked control, and what the agent has just
 * said itself of its notes.
 */
function shorten(response: Response, shortened: Shortened): Output | TextWithPage {
  if (!isRecord(response)) return inJson(response);
  const known = shortened.get(response);
  if (known) return known;
  const {
    verbatimInputSource: _,
    navigateMeta: __,
    decision: ___,
    factCount: ____,
    isEarlierPage,
    snapshotKind,
    status,
    url,
    pageSnapshot,
    clickTarget,
    clickedElement,
    events,
    ...others
  } = response;
  const isNewPlace = url !== undefined && shortened === withUrl;
  const control = isRecord(clickTarget)
    ? { clickTarget: describeControl(clickTarget, url) }
    : { clickedElement };
  const short = {
    ...(status !== undefined && status !== 'ok' && { status }),
    ...(isNewPlace && { url }),
    ...others,
    ...tellingOf({ events: isRecord(events) ? describeEvents(events) : events, ...control }),
  };
  const isWhole = snapshotKind !== 'incremental';
  const isEarlier = isWhole && Boolean(isEarlierPage);
  const page =
    isEarlierPage === AS_SENT || typeof pageSnapshot !== 'string'
      ? pageSnapshot
      : describePage(pageSnapshot, isWhole, isNewPlace ? url : undefined);
  const hasPage = typeof page === 'string' && (page !== '' || !isEarlier);
  // Some providers take no empty result.
  const facts = Object.keys(short).length > 0 || hasPage ? short : { status };
  const told = hasPage ? withFacts(facts, page, isEarlier) : inJson(facts);
  shortened.set(response, told);
  return told;
}

const inJson = (value: unknown): Output => wellFormed({ type: 'json', value });

/** In JSON, every line and every name of an outline would cost a few characters more. */
function withFacts(facts: object, page: string, isEarlier: boolean): TextWithPage {
  const lines = [
    ...(Object.keys(facts).length > 0 ? [JSON.stringify(facts)] : []),
    ...(isEarlier ? [EARLIER_PAGE_NOTE] : []),
  ];
  return { facts: lines.map(line => `${line}\n`).join(''), page: wellFormed(page) };
}

const ARRIVAL = /\n+\[Between screenshots\]\nnavigated to (\S+)$/;

/** Without an arrival at the address that the result names, when nothing else happened on the way. */
function describePage(outline: string, isWhole: boolean, address: unknown): string {
  const text = `\n${outline}`.replace(ARRIVAL, (line, url) => (url === address ? '' : line)).slice(1);
  return tellOutline(text, isWhole);
}

function describeControl(
  { affordance: _, text, href, ...control }: Record<string, unknown>,
  url: unknown,
): object {
  return tellingOf({
    ...control,
    ...(text !== control.accessibleName && { text }),
    // The page that it led to is told already.
    ...(href !== url && { href }),
  });
}

/** "PUT /cart 204" */
function describeEvents({ recentWrites, ...events }: Record<string, unknown>): object {
  if (!Array.isArray(recentWrites)) return { ...events, recentWrites };
  return {
    ...events,
    recentWrites: recentWrites.map(write => (isRecord(write) ? describeWrite(write) : write)),
  };
}

function describeWrite({ method, url, status, durationMs: _, ...others }: Record<string, unknown>): unknown {
  const { pathname = url, search = '' } = URL.parse(String(url)) ?? {};
  const line = `${method} ${pathname}${search} ${status}`;
  return Object.values(others).some(isTelling) ? { request: line, ...others } : line;
}

const tellingOf = (members: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(Object.entries(members).filter(([, value]) => isTelling(value)));

/** False and empty say nothing, nor does a record of such. */
function isTelling(value: unknown): boolean {
  if (Array.isArray(value)) return value.length > 0;
  return isRecord(value) ? Object.values(value).some(isTelling) : Boolean(value);
}
