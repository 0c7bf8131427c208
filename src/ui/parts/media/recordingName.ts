/**
 * Turns a project name, a title and a local time into a file name. Each text is cleaned by itself,
 * the parts that are left are joined with hyphens, and the time stamp and extension follow.
 */
export interface RecordingName {
  projectName: string;
  title: string;
  timestamp: Date;
  /** What the file holds. */
  extension?: string;
}

const MAX_LENGTH = 80;

/** What the save dialog suggests: "my-shop-checkout-20250307-0905.mp4". */
export function buildRecordingFileName({
  projectName,
  title,
  timestamp,
  extension = 'mp4',
}: RecordingName): string {
  // A part that is cleaned down to nothing is dropped, so no stray hyphen stands in its place; a
  // fixed stem steps in when both are gone.
  const stem = [projectName, title].map(safePart).filter(Boolean).join('-') || 'zorvanta-run';
  return `${`${stem}-${stampOf(timestamp)}`.slice(0, MAX_LENGTH)}.${extension}`;
}

/** Without what some operating system refuses in a file's name. */
const safePart = (text: string): string =>
  text
    .replace(/[/\\:*?"<>|]|\s+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
    .replace(/[A-Z]/g, letter => letter.toLowerCase());

function stampOf(time: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  // getMonth counts from zero, so March gives 2 and is written as 03.
  const day = [time.getFullYear(), twoDigits(time.getMonth() + 1), twoDigits(time.getDate())].join('');
  return `${day}-${twoDigits(time.getHours())}${twoDigits(time.getMinutes())}`;
}
