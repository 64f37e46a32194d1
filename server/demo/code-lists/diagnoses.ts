/** Diagnoses as a general practice meets them. A "!" marks those that the doctor must not overlook in a new prescription. */
export const DIAGNOSES = `
A04.7 Enterokolitída zapríčinená Clostridium difficile
A08.0 Rotavírusová enteritída
A09.0 Iná a bližšie neurčená gastroenteritída a kolitída infekčného pôvodu
A09.9 Gastroenteritída a kolitída neurčeného pôvodu
A38 Šarlach
A46 Erysipel
A49.9 Bakteriálna infekcia, bližšie neurčená
A69.2 Lymeská choroba
A84.1 Stredoeurópska kliešťová encefalitída
B00.1 Herpesvírusová vezikulárna dermatitída
B01.9 Ovčie kiahne bez komplikácií
B02.9 Herpes zoster bez komplikácie
B07 Vírusové bradavice
B18.1 Chronická vírusová hepatitída B bez delta agensa
B18.2 Chronická vírusová hepatitída C
B27.9 Infekčná mononukleóza, bližšie neurčená
B34.9 Vírusová infekcia, bližšie neurčená
B35.1 Tinea unguium
B35.3 Tinea pedis
B37.0 Kandidová stomatitída
B37.3 Kandidóza vulvy a vagíny
B80 Enterobióza
B86 Svrab
C18.9 Zhubný nádor hrubého čreva, bližšie neurčená časť
C20 Zhubný nádor konečníka
C34.9 Zhubný nádor priedušky alebo pľúc, bližšie neurčená časť
C43.9 Malígny melanóm kože, bližšie neurčená časť
C44.9 Zhubný nádor kože, bližšie neurčená časť
C50.9 Zhubný nádor prsníka, bližšie neurčená časť
C61 Zhubný nádor predstojnice
C67.9 Zhubný nádor močového mechúra, bližšie neurčená časť
C73 Zhubný nádor štítnej žľazy
D17.9 Nezhubný lipomatózny nádor, bližšie neurčený
D22.9 Melanocytový névus, bližšie neurčená časť
D25.9 Leiomyóm maternice, bližšie neurčený
D50.9 Anémia z nedostatku železa, bližšie neurčená
D51.9 Anémia z nedostatku vitamínu B12, bližšie neurčená
D64.9 Anémia, bližšie neurčená
D68.9 Porucha zrážania krvi, bližšie neurčená !
D69.6 Trombocytopénia, bližšie neurčená !
E03.9 Hypotyreóza, bližšie neurčená
E04.1 Netoxická jednouzlová struma
E04.2 Netoxická mnohouzlová struma
E05.9 Tyreotoxikóza, bližšie neurčená
E06.3 Autoimunitná tyreoiditída
E10.9 Diabetes mellitus 1. typu bez komplikácií
E11.4 Diabetes mellitus 2. typu s neurologickými komplikáciami
E11.7 Diabetes mellitus 2. typu s viacnásobnými komplikáciami
E11.9 Diabetes mellitus 2. typu bez komplikácií
E55.9 Nedostatok vitamínu D, bližšie neurčený
E66.0 Obezita zapríčinená nadmerným energetickým príjmom
E66.9 Obezita, bližšie neurčená
E73.9 Laktózová intolerancia, bližšie neurčená
E78.0 Čistá hypercholesterolémia
E78.2 Zmiešaná hyperlipidémia
E78.5 Hyperlipidémia, bližšie neurčená
E79.0 Hyperurikémia bez príznakov zápalovej artritídy a tofu
E86 Deplécia objemu
E87.6 Hypokaliémia
F00.9 Demencia pri Alzheimerovej chorobe, bližšie neurčená
F03 Demencia, bližšie neurčená
F10.2 Poruchy psychiky a správania zapríčinené užívaním alkoholu, syndróm závislosti !
F17.2 Poruchy psychiky a správania zapríčinené užívaním tabaku, syndróm závislosti
F32.1 Stredne ťažká depresívna epizóda
F32.9 Depresívna epizóda, bližšie neurčená
F41.0 Panická porucha
F41.1 Generalizovaná úzkostná porucha
F41.2 Zmiešaná úzkostná a depresívna porucha
F43.0 Akútna reakcia na stres
F43.2 Poruchy prispôsobenia
F45.3 Somatoformná vegetatívna dysfunkcia
F51.0 Neorganická nespavosť
G20 Parkinsonova choroba
G35 Skleróza multiplex
G40.9 Epilepsia, bližšie neurčená !
G43.0 Migréna bez aury
G43.9 Migréna, bližšie neurčená
G44.2 Tenzná bolesť hlavy
G45.9 Prechodný mozgový ischemický záchvat, bližšie neurčený
G47.0 Porucha zaspávania a neprerušovaného spánku
G47.3 Spánkové apnoe
G51.0 Bellova obrna
G56.0 Syndróm karpálneho tunela
G62.9 Polyneuropatia, bližšie neurčená
H00.0 Hordeolum a iné hlboké zápaly mihalnice
H10.1 Akútna atopická konjunktivitída
H10.3 Akútna konjunktivitída, bližšie neurčená
H25.9 Senilná katarakta, bližšie neurčená
H40.1 Primárny glaukóm s otvoreným uhlom !
H52.4 Presbyopia
H61.2 Zapchatie ušným mazom
H65.9 Nehnisavý zápal stredného ucha, bližšie neurčený
H66.0 Akútny hnisavý zápal stredného ucha
H66.9 Zápal stredného ucha, bližšie neurčený
H81.1 Benígne paroxyzmálne vertigo
H81.3 Iné periférne vertigo
H91.9 Porucha sluchu, bližšie neurčená
H93.1 Tinnitus
I10.0 Benígna artériová hypertenzia
I10.00 Benígna artériová hypertenzia bez údaja o hypertenznej kríze
I10.90 Artériová hypertenzia bez údaja o hypertenznej kríze, bližšie neurčená
I11.9 Hypertenzná choroba srdca bez zlyhávania srdca
I20.9 Angina pectoris, bližšie neurčená
I21.9 Akútny infarkt myokardu, bližšie neurčený
I25.1 Aterosklerotická choroba srdca
I25.2 Starý infarkt myokardu
I25.9 Chronická ischemická choroba srdca, bližšie neurčená
I26.9 Embólia pľúc bez údaja o akútnom cor pulmonale
I34.0 Mitrálna insuficiencia
I35.0 Aortálna stenóza
I44.7 Blokáda ľavého ramienka, bližšie neurčená
I47.1 Supraventrikulárna tachykardia
I48.0 Paroxyzmálna fibrilácia predsiení !
I48.9 Fibrilácia a flutter predsiení, bližšie neurčené !
I49.4 Iná a bližšie neurčená predčasná depolarizácia
I50.1 Ľavostranné zlyhávanie srdca
I50.9 Zlyhávanie srdca, bližšie neurčené
I63.9 Mozgový infarkt, bližšie neurčený
I65.2 Oklúzia a stenóza karotickej artérie
I67.2 Mozgová ateroskleróza
I69.3 Následky mozgového infarktu
I70.2 Ateroskleróza končatinových artérií
I73.9 Choroba periférnych ciev, bližšie neurčená
I80.0 Flebitída a tromboflebitída povrchových ciev dolných končatín
I80.2 Flebitída a tromboflebitída iných hĺbkových ciev dolných končatín !
I83.9 Varixy dolných končatín bez vredu alebo zápalu
I84.9 Hemoroidy bez komplikácií, bližšie neurčené
I87.2 Venózna insuficiencia (chronická) (periférna)
I95.1 Ortostatická hypotenzia
J00 Akútna nazofaryngitída
J01.0 Akútna sinusitída čeľustnej dutiny
J01.9 Akútna sinusitída, bližšie neurčená
J02.0 Streptokokový zápal hltana
J02.9 Akútny zápal hltana, bližšie neurčený
J03.0 Streptokokový zápal mandlí
J03.9 Akútny zápal mandlí, bližšie neurčený
J04.0 Akútny zápal hrtana
J04.1 Akútny zápal priedušnice
J06.8 Iná akútna infekcia horných dýchacích ciest na viacerých miestach
J06.9 Akútna infekcia horných dýchacích ciest, bližšie neurčená
J10.1 Chrípka s inými prejavmi na dýchacích orgánoch, sezónny vírus identifikovaný
J11.1 Chrípka s inými prejavmi na dýchacích orgánoch, vírus neidentifikovaný
J15.9 Bakteriálna pneumónia, bližšie neurčená
J18.9 Pneumónia, mikroorganizmus bližšie neurčený
J20.9 Akútna bronchitída, bližšie neurčená
J30.1 Alergická rinitída zapríčinená peľom
J30.4 Alergická rinitída, bližšie neurčená
J31.0 Chronická rinitída
J32.9 Chronická sinusitída, bližšie neurčená
J34.2 Vybočenie nosovej priehradky
J35.0 Chronický zápal mandlí
J40 Bronchitída, neurčená ako akútna alebo chronická
J42 Chronická bronchitída, bližšie neurčená
J44.1 Chronická obštrukčná choroba pľúc s akútnou exacerbáciou, bližšie neurčená
J44.9 Chronická obštrukčná choroba pľúc, bližšie neurčená
J45.0 Prevažne alergická astma
J45.9 Astma, bližšie neurčená
K02.9 Zubný kaz, bližšie neurčený
K12.0 Recidivujúce afty ústnej dutiny
K21.0 Gastroezofágová refluxová choroba s ezofagitídou
K21.9 Gastroezofágová refluxová choroba bez ezofagitídy
K25.9 Žalúdkový vred bez krvácania alebo perforácie !
K26.9 Dvanástnikový vred bez krvácania alebo perforácie !
K29.1 Iná akútna gastritída
K29.7 Gastritída, bližšie neurčená
K30 Dyspepsia
K40.9 Jednostranná slabinová prietrž bez obštrukcie alebo gangrény
K42.9 Pupková prietrž bez obštrukcie alebo gangrény
K50.9 Crohnova choroba, bližšie neurčená
K51.9 Ulcerózna kolitída, bližšie neurčená
K57.3 Divertikulová choroba hrubého čreva bez perforácie alebo abscesu
K58.9 Syndróm dráždivého čreva bez hnačky
K59.0 Zápcha
K64.9 Hemoroidy, bližšie neurčené
K76.0 Tuková choroba pečene
K80.2 Žlčníkový kameň bez cholecystitídy
K85.9 Akútna pankreatitída, bližšie neurčená
K90.0 Celiakia
L01.0 Impetigo
L02.9 Kožný absces, furunkul a karbunkul, bližšie neurčený
L03.0 Flegmóna prsta ruky a nohy
L08.9 Lokálna infekcia kože a podkožného tkaniva, bližšie neurčená
L20.9 Atopická dermatitída, bližšie neurčená
L21.9 Seboroická dermatitída, bližšie neurčená
L23.9 Alergická kontaktná dermatitída, príčina bližšie neurčená
L30.9 Dermatitída, bližšie neurčená
L40.0 Psoriasis vulgaris
L50.0 Alergická urtikária
L50.9 Urtikária, bližšie neurčená
L60.0 Zarastajúci necht
L70.0 Acne vulgaris
L82 Seboroická keratóza
L89.9 Dekubitálny vred, bližšie neurčený stupeň
L97 Vred dolnej končatiny, nezatriedený inde
M06.9 Reumatoidná artritída, bližšie neurčená
M10.0 Idiopatická dna
M13.9 Artritída, bližšie neurčená
M15.9 Polyartróza, bližšie neurčená
M16.9 Koxartróza, bližšie neurčená
M17.0 Primárna gonartróza, obojstranná
M17.9 Gonartróza, bližšie neurčená
M19.9 Artróza, bližšie neurčená
M20.1 Hallux valgus (získaný)
M25.5 Bolesť kĺbu
M41.9 Skolióza, bližšie neurčená
M42.1 Osteochondróza chrbtice dospelých
M47.8 Iná spondylóza
M47.9 Spondylóza, bližšie neurčená
M50.1 Porucha krčnej medzistavcovej platničky s radikulopatiou
M51.1 Porucha driekovej a inej medzistavcovej platničky s radikulopatiou
M53.1 Cervikobrachiálny syndróm
M54.0 Panikulitída postihujúca oblasť krku a chrbta
M54.00 Panikulitída postihujúca oblasť krku a chrbta, viac miest chrbtice
M54.1 Radikulopatia
M54.2 Cervikalgia
M54.3 Ischias
M54.4 Lumbago s ischiasom
M54.5 Bolesť v krížoch
M54.6 Bolesť v hrudnej časti chrbtice
M65.4 Tenosynovitída processus styloideus radii
M70.2 Olekranonová burzitída
M72.2 Fibromatóza fascie chodidla
M75.0 Adhezívna kapsulitída pleca
M75.1 Syndróm rotátorovej manžety
M77.1 Laterálna epikondylitída
M77.3 Pätná ostroha
M79.1 Myalgia
M79.6 Bolesť v končatine
M81.0 Postmenopauzová osteoporóza
M81.9 Osteoporóza, bližšie neurčená
N10 Akútna tubulointersticiálna nefritída
N18.3 Chronická choroba obličiek, štádium 3 !
N18.9 Chronická choroba obličiek, bližšie neurčená !
N20.0 Obličkový kameň
N23 Renálna kolika, bližšie neurčená
N30.0 Akútna cystitída
N30.9 Cystitída, bližšie neurčená
N39.0 Infekcia močových ciest bez určenia lokalizácie
N39.3 Stresová inkontinencia
N40 Hyperplázia prostaty
N41.1 Chronická prostatitída
N60.1 Difúzna cystická mastopatia
N76.0 Akútna vaginitída
N92.0 Nadmerná a častá menštruácia s pravidelným cyklom
N95.1 Menopauzálny a ženský klimakterický stav
O80.9 Spontánny pôrod jedného plodu, bližšie neurčený
R00.2 Palpitácie
R05 Kašeľ
R06.0 Dyspnoe
R07.3 Iná bolesť v hrudníku
R10.4 Iná a bližšie neurčená bolesť brucha
R11 Nauzea a vracanie
R21 Exantém a iné nešpecifické kožné erupcie
R31 Hematúria, bližšie neurčená
R42 Závrat
R50.9 Horúčka, bližšie neurčená
R51 Bolesť hlavy
R53 Nevoľnosť a únava
R55 Synkopa a kolaps
R60.0 Lokalizovaný edém
R73.9 Hyperglykémia, bližšie neurčená
R74.0 Zvýšené hodnoty transamináz a laktátdehydrogenázy
S00.9 Povrchové poranenie hlavy, bližšie neurčená časť
S01.9 Otvorená rana hlavy, bližšie neurčená časť
S13.4 Vyvrtnutie a natiahnutie krčnej chrbtice
S20.2 Pomliaždenie hrudníka
S60.0 Pomliaždenie prsta alebo prstov ruky bez poškodenia nechta
S61.0 Otvorená rana prsta alebo prstov ruky bez poškodenia nechta
S80.0 Pomliaždenie kolena
S83.6 Vyvrtnutie a natiahnutie inej a bližšie neurčenej časti kolena
S93.4 Vyvrtnutie a natiahnutie členka
T14.0 Povrchové poranenie neurčenej oblasti tela
T14.1 Otvorená rana neurčenej oblasti tela
T63.4 Toxický účinok jedu iných článkonožcov
T78.4 Alergia, bližšie neurčená !
T81.4 Infekcia po výkone, nezatriedená inde
T88.1 Iná komplikácia po imunizácii, nezatriedená inde !
U07.1 COVID-19, vírus identifikovaný
U07.2 COVID-19, vírus neidentifikovaný
U99.03 Trvalá potreba zdravotníckej pomôcky
Z00.0 Celkové lekárske vyšetrenie
Z00.1 Bežné zdravotné vyšetrenie dieťaťa
Z01.8 Iné špecifikované špeciálne vyšetrenie
Z02.1 Vyšetrenie pred nástupom do zamestnania
Z02.4 Vyšetrenie pre vodičské oprávnenie
Z02.7 Vystavenie lekárskeho potvrdenia
Z03.9 Pozorovanie pre podozrenie na chorobu alebo patologický stav, bližšie neurčené
Z20.9 Kontakt s prenosnou chorobou a vystavenie sa prenosnej chorobe, bližšie neurčené
Z23.5 Potreba očkovania proti samotnému tetanu
Z24.1 Potreba očkovania proti vírusovej encefalitíde prenášanej článkonožcami
Z25.1 Potreba očkovania proti chrípke
Z26.9 Potreba očkovania proti infekčnej chorobe, bližšie neurčenej
Z27.4 Potreba očkovania proti osýpkam, mumpsu a rubeole
Z27.8 Potreba očkovania proti iným kombináciám infekčných chorôb
Z32.1 Potvrdené tehotenstvo !
Z34.9 Dohľad nad normálnym tehotenstvom, bližšie neurčený !
Z46.0 Prispôsobenie a nasadenie okuliarov a kontaktných šošoviek
Z48.0 Starostlivosť o chirurgický obväz a šitie
Z71.9 Poradenstvo, bližšie neurčené
Z72.0 Užívanie tabaku
Z76.0 Vystavenie opakovaného predpisu
Z88.0 Alergia na penicilín v osobnej anamnéze !
Z88.8 Alergia na iné drogy, lieky, liečivá a biologické látky v osobnej anamnéze !
Z91.0 Iná alergia ako na lieky a biologické látky v osobnej anamnéze !
Z92.1 Dlhodobé (súčasné) užívanie antikoagulancií v osobnej anamnéze !
Z95.0 Prítomnosť elektronických kardiologických zariadení !
Z95.1 Prítomnosť aortokoronárneho bypassu
Z95.5 Prítomnosť implantátu a štepu koronárnej angioplastiky
Z96.6 Prítomnosť ortopedických kĺbových implantátov`;
