/** Words with which people end something, and nothing else. */
const STOP = [
  'stop|cancel|abort|halt|quit|enough|never ?mind|forget it|give up',
  'stopp|anhalten|abbrechen|abbruch|aufhören|hör auf|genug|vergiss es',
  'arr[êe]te[rz]?|annule[rz]?|laisse tomber|para|parar|pare|det[ée]n(?:er|te)?|cancelar?|basta|ferma(?:ti)?|annulla',
  'стоп|остановись|останови|хватит|отмена|отмени|прекрати|зупини(?:сь)?|stój|przestań|anuluj|dur|iptal|stoppa|avbryt',
  '停止|停|取消|やめて|中止|ストップ|중지|그만|취소|توقف|إلغاء',
].join('|');
const BESIDES =
  'please|pls|no|wait(?:ing)?|now|it|that|this|all|everything|(?:all |the )?(?:runs?|tests?|testing|agents?)|bitte|jetzt|alles|пожалуйста';

const STOP_REPLY = new RegExp(`^(?:(?:${BESIDES}) )*(?:${STOP})(?: (?:${STOP}|${BESIDES}))*$`, 'iu');

const LONGEST_STOP = 60;

/** The whole reply means "stop". Within a longer one the word may be what was asked for: "Cancel my order". */
export const isStopReply = (text: string): boolean =>
  text.length <= LONGEST_STOP &&
  STOP_REPLY.test(
    text
      .replace(/[\s\p{P}]+/gu, ' ')
      .trim()
      .normalize(),
  );
