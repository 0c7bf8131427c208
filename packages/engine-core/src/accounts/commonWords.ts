// What most people say about an app and about signing in. Nobody tells anything secret by these words, and whoever has to
// understand a sentence needs them. A language is a row; endings are left out.

const ENGLISH = `a about above accept access accessible account accountant across act action active actual add address admin
administrator after again against ago ahead all allow almost alone along already also always am an and android another any
anybody anymore anyone anything api app appear application appointment approve archive are area around as ask assign at attempt
author available away back bad banner bar basket be because been before begin behind being below best better between big bill
block board book booking both bottom box branch breadcrumb break broken browse browser bug build but button buy by calendar
call can cancel cannot card carousel cart case cashier category change character chart chat cheap check checkout choose chrome clear
click close code colleague come comment compare complete confirm confusing contact content continue cookie copy correct cost
could count courier crash create credential crew crm csv currency current customer daily dark dashboard data date day default
delete delivery demo desktop detail device did difference different direction disable discount display do doctor does doesn don
done down download draft drag driver drop dropdown due each edit editor eight either else email empty enable end endpoint
english enough enter entry env environment erp error even ever every everybody everyone everything exact example excel expected
expects expire export facebook fail far fast fault feature few field file fill filter find fine firefox first five fix flicker
flow follow footer for forgot form four french friday friend from full gallery german get getting give glitch go goes gone good
google got granted grid group guest had happen has have haven he header hello help her here hers hey hi hide him his home hotel
hour how i icon if ignore image import important in inbox info input inside instead into invalid inventory invite invoice
iphone is isn issue it item its just keep kept key keyboard know label landing language large last late later latest layout
least leave ledger left less let light like link list little live ll load local lock log login logout long look lot mail main
make manager many map mark mastercard match may maybe me mean meanwhile member menu message method might minute mobile modal
mode monday month more morning most move much must my name navigation near nearest need negative never new news newsletter next
nice nine no nobody none nor not note nothing notification now number numeric nurse of off offer office often ok okay old on
onboard onboarding once one online only open option or order other otherwise our out outside over overview own owner page panel
part pass password past paste pay payment paypal payroll pdf people per permission person phone photo phrase pick picture place
plan playlist please point popup portal possible post press price print private probably problem product production profile
project public purpose put quantity question quick quite quote rather re reach read ready really reason receipt receive recent
refund refuse register reject release reload remember reminder remove rename repeat replace replaced reply report request
require reschedule reserve reset rest result return review right role room row run safari same sample said saturday save saw
say schedule screen screenshot scroll search second section see seem select sell send sender server service session set setting
setup seven several shall share she ship shipping shop shopping short should show shuffle side sidebar sign simple since single
site six size slider slow small smoke so some somebody someone something somewhere soon sorry sort spanish spinner staff
staging standard start state status stay step still stock stop store stuff subscription such sunday supplier support sure
switch system tab table tablet take talk task teacher team tell ten test text than thank that the their them then there these
they thing think this those though three through thursday ticket till time title to today together toggle told tomorrow too
tool tooltip top total track translate translation try tuesday turn twice two type under undo unless until up update upload url
us use user username usual valid value ve verify version very view viewer visa visible visit visitor visual voucher wait want
warehouse warn warning was way we web website wednesday week welcome well went were what when whenever where wherever whether
which while who whole whom whose why widget will window wish wishlist with within without won word work world worse worst would
write written wrong wrote year yes yesterday yet you your yourself zero`;

/**
 * Nouns stand in lower case, because a word is lower-cased before it is looked up. Only the ends
 * of words are cut, not their beginnings, so a participle with "ge" needs an entry of its own:
 * "anmelden" does not lead to "angemeldet", nor "sperren" to "gesperrt". The same goes for a
 * changed vowel, as in "laufen" and "läuft", and for compounds, which are one run of letters:
 * "terminbuchung" is listed beside "termin" and "buchung". A regular plural needs no entry:
 * "bestellungen" loses "en" and is found as "bestellung".
 */
const GERMAN = `ab abbrechen aber abgelaufen abgelehnt abgewiesen abmelden abteilung acht achtung adresse akzeptieren alle
allem alles als also alt am an änder andere anderen anderes ändern änderung anfang angebot angelegen angelegt angemeldet
angezeigt anhang anlage anlegen anleitung anmelden anmeldung anschauen anschließend ansehen ansicht anzeige anzeigen app
artikel auch außer auf aufgabe aufrufen aus ausfüllen ausgeben aussehen auswahl auswählen auszug bald bei beide beim bekommen
beleg benutzen benutzer bereich bereits bericht besser bestellen besteller bestellung bestimmt besucher betrag betreff bevor
bezahlen bild bin bis bist bitte bleiben brauchen buchen buchhalter buchhaltung buchung button chef chefin da dabei dafür
dagegen daheim dahinter damit danach dann daran darauf darf darin das dass datei daten datum davor dazu dein dem den denn der
des deutsch dich die dienstag dies diese dieser dieses dir doch donnerstag dort dran drauf drei drin dritte drucken drücken du
durch dürfen editor eigentlich ein eine einem einen einer eines einfach eingeben eingerichtet eingibst einkauf einladung
einloggen einmal einrichten einstellung eintippen eintrag eintragen einzeln email ende englisch entweder er ergebnis erscheinen
erscheint ersetzen erst erste ersten erster es etwas euch euer euro fall falls falsch farbe fehler fehlt feld fenster fertig
filiale filter finden firma formular frage frau freigeschaltet freischalten freitag führen funktion funktionieren für galt ganz
gast geben gehen gehört geht gelten gemacht genau gerade gern gesamt gespeichert gesperrt gestern geworden gibst gibt gilt
gleich größe gültig gut gute hab habe haben hallo halt handy hast hat hätte hausmeister heißen herr herunterladen heute hier
hilfe hin hinter hinzufügen hochladen ich ihm ihn ihr ihre im immer in ins irgendwo ist ja jede jeder jedes jemand jetzt
kalender kann kannst kaputt karte kasse kaufen kein keine klappt klicken knopf kollege kollegin kommen können konto
kontrollieren korb kosten kunde kundin kurz lade lager landen lang lange lassen laufen läuft leer legen leider leiste letzte
letzten leute lieferant liefern liegen link liste löschen löscht mach machen mal man mehr mein meine melden meldet meldung menü
mich mir mit mitarbeiter mitarbeiterin mittag mittwoch möchte möchten möglich monat montag morgen muss müssen nach nachdem
nachher nachricht nächste nachts name natürlich neben nehmen nein neu neue neuer neues neuladen neulich nicht nichts nie
niemand nimm nimmt nirgends noch nochmal normal nummer nun nur nutzer ob oben obwohl oder öffnen ohne ordner ordnung ort paar
passieren passwort person plan platz portal praxis preis pro probieren problem produkt profil projekt prüfen prüft punkt rabatt
rabattcode raus rechnung rechts registrieren reichen reicht reihe rezept rezepte richtig rolle rückgabe sache sagen samstag
schau schauen schicken schlecht schließen schon schreib schreiben schritt sehen sehr sein seine seit seitdem seite seiten selbe
selbst setzen sich sicher sie siehst sieht sind so sobald sofort sogar solange soll sollen sollte sondern sonntag sonst
sortieren spalte später speicher speichern speisekarte sperren sprache stand starten startseite stehen steht stelle stellen
steuer stichwort stimmen stornieren suche suchen summe tabelle tag tastatur tasten team teil termin terminbuchung test testen
text tippen titel touren trägst tun über überall übersicht überweisung uhr um und ungültig uns unser unten unter urlaub
vergessen vergleichen verkauf verschicken verschieben verschwinden version versuchen vertrag vertretung verweigern viel viele
vielleicht vier vom von vor vorgestern vorher vorname vorschau während wann war wäre waren wären warenkorb warten warum was
wechseln weg wegen weil weise weiter welche welcher wenig wenn wer werden wert wichtig wie wieder will willst wir wird wirklich
wissen wo woche wohl wollen worden wort wurde würde zahl zahlen zahlung zehn zeichen zeigen zeigt zeile zeit ziehen zimmer zu
zuerst zum zur zurück zusammen zwei zweimal zweite zwischen`;

/**
 * An apostrophe ends a run of letters, so "l'écran" is looked up as "l" and "écran"; a single
 * letter passes anyway, and only the second part has to be listed. The infinitive of a verb in
 * "er" brings several forms with it: "enregistrez", "enregistré" and "enregistrée" each lose their
 * ending and are found as "enregistrer". Verbs in "ir" gain less, because neither "is" nor "it" is
 * an ending here, which is why "saisis" and "saisit" stand beside "saisir". Irregular forms such
 * as "peut" and "doit" need entries too.
 */
const FRENCH = `à abonnement accents accepter accès accueil achat acheter administrateur adresse affiche affiché afficher
agenda ai aide ainsi ajouter allemand aller alors ami an ancien ancienne anciens anglais annuler ans aperçu appareil appel
appelé appeler appli application apprendre après arriver article as assez au aucun aujourd aura aurait aussi autre aux avaient
avais avait avant avec avez avoir avons bas beau beaucoup besoin bien bloquer boîte bon bonjour bonne bouger bouton bug ça
caisse car carte case ce cela celle celui cependant ces cet cette ceux chambre changer chaque chef chercher chez chiffre
choisir chose ci cinq clic client cliquer cliquez code collègue colonne combien commande commander comme commencer comment
comparer comptable compte confirmer connecter connexion contenu contre contrôler copie corriger couleur coupon cours créer dans
date de début déjà demain demander démo depuis dernier derrière des dès deux devant devis devoir différent dimanche dire
directeur direction directrice disparaît disponible dit dix doit donc donner dont du durée échoué échouer écran écrire éditeur
effacer elle elles email employé en encore enfin enregistrer ensemble ensuite entre entreprise entrer envoi envoyer équipe
erreur erroné es espace essai essayer est et étaient était étape été être eu eux exemple expirer facture facturer faire fait
fallait falloir faudra faut fenêtre fermer fiche fichier filtre fin finir fois fonction fonctionner formulaire français france
garde garder gauche gens gérant gérante gérer grand gris gros groupe haut heure hier ici identifiant il ils image
important impossible imprimer infirmière informations inscription inscrire instant invité jamais je jeudi jointe jour journée
jusque juste la là laisser langue le les leur libre lien ligne lire liste livraison livre livrer livreur logiciel loin long
lorsque lui lundi ma madame magasin maintenant mais maison mal malgré marchait marche mardi mauvais me médecin même menu merci
mercredi mes message mettre mieux mis mlle mme modifier moi moins mois moment mon monsieur montant montrer mot ne ni nom nombre
nommé nommer non normal normalement nos note notre nous nouveau nouvel nouvelle nuit numéro on onglet ont or ou où oublié
oublier oui ouvrir page paiement panier par parce parfois parler parmi partie partir partout pas passe passer payer pendant
personne petit peu peut peux photo pièce place plaît plan plus plusieurs point porte possible pour pourquoi pouvoir premier
première prendre préproduction près presque pris prix problème prochain produire produit profil projet propre puis quand quatre
que quel quelle quelque question qui quoi rapport réception recevoir recherche recommencer refaire refais refusé refuser
regarder remise remplir rendre renvoyer réserver responsable rester résultat retour réussir rien rôle sa sais saisir saisis
saisit samedi sans sauf savoir se second selon semaine sept sera serait seront ses seul seulement si signaler site six soit
solde son sont sous souvent suis suite suivant supprimer sur sûr système ta table tableau tableur tâche tandis tape taper tapes
tapez tard tarif te tel temps tenter tes test tester texte titre toi ton tôt toujours tourner tout toute toutes traduire
traduit très tri trier trois trop trouver tu type un une utilisateur utiliser valide valider vendeur vendeuse vendre vendredi
venir vérifier vers veux vide vie visiteur vite voici voilà voir vont vos votre vouloir vous vrai vraiment vu vue`;

/**
 * Accents are compared as they stand, so "como" and "cómo", or "si" and "sí", are separate
 * entries. A verb whose stem changes needs both stems: "cierra" without its ending is "cierr",
 * which does not lead back to "cerrar", and "prueba" does not lead to "probar". Adjectives are
 * listed in "o" and in "a", as "nuevo" and "nueva", because "o" can be taken off but is not put
 * back. Their plurals then follow: "nuevas" loses "s" and is found as "nueva". Forms with a
 * pronoun attached, such as "dile" and "ponle", are entries as well.
 */
const SPANISH = `a abajo abrir acceder acceso aceptar además administrador ahí ahora al alemán algo alguien algún alguna alguno
allí almacén añadir antes antigua antiguo antiguos aparecer apartado aplicación aquí archivo arriba artículo así asigna asignar
aun aún aunque ayer ayuda bajo bien bloqueada bloqueado bolsa borrar botón buen bueno buscar cada caducada caducado caja
calendario cambiar campo cancelar carrito casa casi caso cerrar cesta cierra cinco cita clic cliente código color columna
comentario como cómo compañero comparar completar compra comprar comprobar comprueba con conectar confirmar contable contra
copia correcto correo cosa crear cual cuál cualquier cualquiera cuando cuánto cuatro cuenta cupón da daban dada dado dar dato
de debajo deber decir dejar del delante demás demasiado dentro derecha descargar descuento desde después detrás día dice diga
digan dijo dile diles dime dinero dirección distinto doctor doctora domingo donde dónde dos dueña dueño duplicar durante editar
editor ejemplo el él elegir eliminar ella ellos empleado en encargada encargado encima encontrar enfermera entonces entra
entrar entre enviar envío equipo era eres error es esa escribe escribes escribir ese eso español esta está estado estamos están
estar este esto estoy etapa euros existe explicar factura falla fallar fallo falta fecha ficha fila filtrar filtro fin
formulario foto función funciona funcionar gana general gente gerente gracias gráfico gran grande grupo guardar ha haber había
hace hacer hacia haciendo han has hasta hay haz he hoja hola hora hoy icono idioma igual imagen importe imprimir informe inglés
inicia inicio intentar inválido inventario invitado ir izquierda jefe jueves juntos la lado las le leer lento les letra libre
limpiar línea lista listado listar llamado llamar llegar lleno llevar lo los luego lugar lunes mal mañana mandar manera marca
martes más me medio mejor menos mensaje menú mes mesa mi mientras miércoles minuto mío mirar mis misma mismo modo momento
mostrar mover móvil mucho muy nada nadie necesitar negocio ni ningún ninguno no noche nombre nos nosotros noticia nuestro nueva
nuevo número nunca o obtener ocho ojo olvidado olvidar opción orden ordenar os otra otro pagar página pago palabra panel
pantalla para parar parece parte pasa pasar paso pedido pedir pequeño perdón perfil pero persona pestaña pide piden plan poco
poder pon poner pongo ponle por porque portal portero posible precio pregunta presupuesto presupuestos primer primero privado
probar problema producto pronto proyecto prueba público puede puedes puerta pues puesto punto que qué quedar querer quien quién
quiero quitar quizás rara raras raro raros recargar rechazado rechazar recibir registrar registro repetir reserva reservar
resultado revisa revisar rol sábado saber sacar salir se sea seguir según segundo seis semana señor señora ser servicio servir
sesión si sí siempre siete sigue siguiente sin sino sirve sistema sitio sobre solo sólo somos son soy su subir suma sus tabla
tal también tan tanto tarde tarea tarjeta te teclea teclear tema tener tercer texto tiempo tienda tiene tienes tipo título toda
todavía todo tomar total trabajo traer tras tres tu tú un una único uno unos usar uso usted usuario vacía vacío vale válido
valor varios veces vemos ven vender venir ventana ver verdad verifica verificar versión ves vez vida viernes visitante vista
volver vosotros y ya yo`;

/** What people answer in any language of these, and what stands in words of several parts. */
const REPLIES = `ah ahnung awesome brilliant btw bravo cheers cool danke excellent exakt eye fantastic genial génial great hm hmm idea idée klasse lovely
mist multi oh oops parfait perfect perfecto perfekt pop prima salut self service shirt stopp super toll ups wonderful wow`;

/** What people want of a tester in any language of these, and what apps have. */
const TESTING = `absturz abmeldung accessibility afterwards amount attachment audio ausprobieren avis blanc blanco búsqueda dauert decrease
dezember dollar dunkel duplicate déconnexion erkunde everywhere explora explore explorer express feedback fehlermeldung felt found freeze
februar gave gutschein hang hell homepage hover increase inspect investigate januar kreditkarte kundenkonto langsam lent lieferadresse lieferung
made meeting menge merkzettel nachstellen navigate overlap performance proceso produktseite promo properly redo registration registrierung
regression repro reproduce rerun reservation responsive restore retest retry rotate slow subscribe subtotal sum survey swipe tap tax took
unsubscribe upgrade validate vat versand voice wiederholen wunschliste währung`;

/**
 * One set for all languages, because the question comes with a word and not with its language; a
 * word that several rows share is simply kept once. A new row has no effect until it is named
 * here. Line breaks separate words just as spaces do, so the rows can be wrapped anywhere between
 * two words. An entry has to be in lower case and consist of letters alone: "add-on" is looked up
 * as "add" and "on", so an entry with a hyphen would never be found. Each entry also admits the
 * forms that the endings below derive from it.
 */
const WORDS = new Set(
  [ENGLISH, GERMAN, FRENCH, SPANISH, REPLIES, TESTING].flatMap(words => words.split(/\s+/)),
);
/** What is taken off, and what the listed form may have in its place. */
const ENDINGS = 'ing ed er es ly en em et st te ez ée é ar ado as os an s d e t r n a y o'.split(' ');
/**
 * The empty string comes first for words that merely gained an ending: "carts" is "cart" and "s".
 * The others restore what the ending replaced: "saving" becomes "sav" and then "save", "klickt"
 * becomes "klicken", "vérifiez" becomes "vérifier", "busca" becomes "buscar" and "abre" becomes
 * "abrir". Endings and replacements are not paired by language, so a form may be found through
 * another one: "summer" loses "er" and is found as the German "summe". An addition here is
 * therefore tried with every ending and every row, and admits more words than the language it was
 * meant for.
 */
const LISTED = ['', 'e', 'en', 'er', 'ar', 'ir'];

/** "add-on" is one when its parts are, and so is a number. */
export const isCommonWord = (word: string): boolean =>
  (word.toLowerCase().match(/\p{L}+/gu) ?? []).every(isCommon);

/** Such a password is hidden where it was told, and nowhere else: "log in with admin and test", and then "test the cart". */
export const isEverydayWord = (word: string): boolean => /^\S*\p{L}\S*$/u.test(word) && isCommonWord(word);

/** Also the "t" of "can't" */
const isCommon = (word: string): boolean =>
  word.length === 1 ||
  WORDS.has(word) ||
  ENDINGS.some(ending => {
    // When the ending does not fit, the stem is empty and fails the length test below, so no
    // separate branch is needed. Endings overlap, and each gets its own try: "kunden" gives "kund"
    // by "en" and "kunde" by "n". One success is enough, so the order of the endings does not
    // change the answer. Just one ending comes off: "printer" is found as "print", but "printers"
    // only gets as far as "printer", which is not listed. A doubled consonant stays doubled, which
    // is why "shipping" and "getting" have entries of their own.
    const stem = word.endsWith(ending) ? word.slice(0, -ending.length) : '';
    // At least three letters must remain, or short words would pass by accident: "sing" would
    // leave "s" and be found as "se", and "bed" would leave "be". Three are enough, so "apps" is
    // found as "app". The limit does not touch listed words, which were accepted before any ending
    // was tried, and that is how forms of very short words get in: "goes" is an entry, since "go"
    // is too short a stem. The completed form must be in the set itself; it is not taken apart
    // again.
    return stem.length > 2 && LISTED.some(listed => WORDS.has(stem + listed));
  });
