// By which people call each other where such apps are made. Without those that mean something else as well: "mark", "claire".

const NAMES = `aaron abdul adam adele adrian adriana agnes agnieszka ahmed aisha alain alan albert alberto aleksandra alex alexander
alexandra alexandre alexis alfred ali alice alicia alina aline alison allison alma alvaro álvaro amanda amelia amelie amélie amina
amir amit amy ana anastasia anders andre andré andrea andreas andres andrés andrew andy angela angelika anika anita anja anke ann
anna anne annette annika antoine anton antonia antonio anya arjun arne arnaud arthur ashley astrid aurelie aurélie axel barbara
bastian beate beatrice beatriz ben benedikt benjamin benoit benoît bernadette bernard bernd beth bettina bianca birgit bjorn björn
bob bogdan boris brandon brian brigitte bruno camila camille carina carl carla carlos carmen carol carolina caroline carsten
caterina catherine cecile cécile celine céline charles charlie charlotte chiara chloe chloé chris christian christina christine
christoph christophe christopher cindy clara claudia claus clemens clement clément colin connor corinna cristina cynthia dagmar
damien dan dana daniel daniela danielle danny dave david deborah deepak denis denise dennis derek diana diego dieter dietmar dimitri
dirk dmitri dominik dominique donna doris dorothea dylan eddie eduardo edward ekaterina elena eleonore eli elias elisa elisabeth
elise elizabeth elke ella ellen elsa emil emilia emilie émilie emily emma emmanuel enrique eric erica erik erika erwin esteban esther
ethan etienne étienne eugen eva evelyn fabian fabien fabio fatima felipe felix ferdinand fernanda fernando filip finn fiona florence
florian franck francesca francesco francisco francois françois francoise françoise frank franz franziska fred frederic frédéric
frederik friedrich fritz gabriel gabriela gabriele gary genevieve geneviève georg george georges gerald gerard gérard gerd gerhard
gerda gilles gina gisela giulia giuseppe gonzalo greg gregor gregory greta guido guillaume guillermo gunnar günter günther gustav
hanna hannah hannes hans harald harry hassan hector héctor heidi heike heiko heinrich heinz helen helena helene hélène helga helmut
hendrik henri henrik henry herbert hermann hilde holger horst hubert hugo ian ibrahim igor ilona ilse imran ines inès inés inga ingo
ingrid irene irina irma isaac isabel isabella isabelle ivan jackie jacob jacqueline jacques jaime jake jakob jakub james jan jana jane
janet janina jasmin jasmine jason javier jeff jennifer jenny jens jeremy jérémy jerome jérôme jessica jim jimena joachim joan joanna
joao joe joel joelle joëlle johan johann johanna johannes john johnny jonas jonathan jorge jorg jörg jose josé josef joseph josephine
joshua juan juana judith julia julian juliane julie julien juliette julio jürgen jutta kamil karen karim karin karina karl karla
karolina karsten kasia katarina katarzyna kate katharina katherine kathrin katja katrin kelly ken kerstin kevin khalid kim kirsten
klara klaus konrad konstantin kristin kristina krzysztof kurt kyle lara lars laura laurence laurent lea léa leah leila lena leo leon
leonie leticia liam lili lily linda lisa liz lola lorena lorenzo lothar lotte louis louisa louise luc luca lucas lucia lucía lucie
lucy ludwig luis luisa lukas lutz lydia lynn maggie magda magdalena magnus maja malte manfred manon manuel manuela marc marcel marco
marcos marcus marek margaret margarita margarete margot maria maría mariam mariana marianne marie marina mario marion marko markus
marlene marta martha martin martina mary marzena mateo mathias mathieu mathilde mathis matteo matthew matthias maurice mauricio
maxime maximilian megan mehmet melanie mélanie melissa mia michael michaela michal michel michele michelle miguel mike mila milan
miriam mohamed mohammed moritz monica monika monique mustafa nadia nadine nancy natalia natalie natasha nathalie nathan neil nele
nelly niamh nick nicola nicolas nicole niels nikita nikolai nils nina noah noemi noémie nora norbert norma oksana olaf ole oleg olga
olivia olivier oliver omar oscar oskar otto pablo paolo pascal patricia patrick patrik paul paula paulina pavel pedro peggy penny pepe
peter petra phil philip philipp philippe pierre piet pieter piotr priya rachel rafael rahul rainer raj ralf ramon ramón raphael raquel
raul raúl rebecca regina reiner renate rené ricardo richard rita robert roberto robin rodrigo roger roland rolf roman ronald rosemarie
rosie roxana rudolf ruth ryan sabine sabrina sally sam samantha samir samuel sandra sandrine sandro sara sarah sascha scott sean
sebastian sébastien selina serge sergei sergio seth shannon sharon sigrid silke silvia simon simona simone sofia sofía sofie solveig
sonia sonja sophia sophie stefan stefanie steffen stella stephan stephane stéphane stephanie stéphanie stephen steve steven stuart
susan susana susanne suzanne sven svetlana sylvain sylvia sylvie tamara tanja tanya tara tatiana ted teresa thea theo théo theresa
thierry thomas thorsten tiago tilo tim timo tina tobias tom tomas tomás tomasz tommy toni tony torben torsten tracy tyler udo ulf ulla
ulrich ulrike ursula ute uwe valentin valentina valerie valérie vanessa vera verena veronica veronika véronique vicky victor victoria
viktor vincent virginie vivian vladimir volker walter wanda wei wendy werner wilhelm william wolfgang xavier yann yannick yasmin yuki
yusuf yves yvonne zeynep zoe zoé`;
/** Whom people do not call by a first name. */
const OTHERS =
  'mr mrs ms dr frau herr mme madame monsieur sr sra señor señora doctora signora guest gast invité invitée invitado invitada';

/**
 * Splitting on any whitespace lets the list run over several lines. The blank between the two
 * lists keeps the last name and "mr" apart, which would otherwise merge into one entry and lose
 * both. Entries have to be in lower case, because only the looked-up word is converted: "Anna" in
 * the list would never match. Neither list may begin or end with a blank or line break at the
 * outer edges, or the split would add an empty entry and an empty word would pass as a name.
 * Duplicates do no harm in a set.
 */
const FIRST_NAMES = new Set(`${NAMES} ${OTHERS}`.split(/\s+/));

/**
 * Compares one whole word, regardless of case: "Anna" and "ANNA" match, but "Anna Maria", "anna,"
 * and " anna" do not, so callers have to split and trim first. Accents count: "amelie" and
 * "amélie" are both listed, whereas "jürgen" is listed and "jurgen" is not, so a spelling without
 * the accent needs an entry of its own. The set also holds titles and words for guests, so true
 * for "Frau" or "guest" does not mean that the word is a name. "Mr." with its dot gives false, as
 * does an empty word.
 */
export const isFirstName = (word: string): boolean => FIRST_NAMES.has(word.toLowerCase());
