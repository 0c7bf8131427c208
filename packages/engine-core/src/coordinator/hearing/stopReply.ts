/** Words with which people end something, and nothing else. */
const STOP = [
  'stop|cancel|abort|halt|quit|enough|never ?mind|forget it|give up',
  'stopp|anhalten|abbrechen|abbruch|aufhören|hör auf|genug|vergiss es',
  'arr[êe]te[rz]?|annule[rz]?|laisse tomber|para|parar|pare|det[ée]n(?:er|te)?|cancelar?|basta|ferma(?:ti)?|annulla',
  'стоп|остановись|останови|хватит|отмена|отмени|прекрати|зупини(?:сь)?|stój|przestań|anuluj|dur|iptal|stoppa|avbryt',
  '停止|停|取消|やめて|中止|ストップ|중지|그만|취소|توقف|إلغاء',
].join('|');
const BESIDES = 'please|pls|no|wait(?:ing)?|now|it|that|this|all|everything|bitte|jetzt|alles|пожалуйста';
/** Only behind it: "Test cancel" wants that tested. */
const WORK = '(?:all |the )?(?:runs?|tests?|testing|agents?)';

const STOP_REPLY = new RegExp(`^(?:(?:${BESIDES}) )*(?:${STOP})(?: (?:${STOP}|${BESIDES}|${WORK}))*$`, 'iu');

const STOP_WORD = new RegExp(`(?<!\\p{L})(?:${STOP})(?!\\p{L})`, 'giu');
const stopWordsIn = (text: string): string[] => text.toLowerCase().match(STOP_WORD) ?? [];

const LONGEST_STOP = 60;

/**
 * The whole reply means "stop". Within a longer one the word may be what was asked for: "Cancel my order". So may a short
 * one, where that is what was `asked`: "Shall I keep the order or cancel it?"
 */
export const isStopReply = (text: string, asked = ''): boolean =>
  text.length <= LONGEST_STOP &&
  !stopWordsIn(text).some(word => stopWordsIn(asked).includes(word)) &&
  STOP_REPLY.test(
    text
      .replace(/[\s\p{P}]+/gu, ' ')
      .trim()
      .normalize(),
  );
