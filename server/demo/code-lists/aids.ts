/** Medical aids: group, name, sizes, unit and size of the package, price, what the patient pays, and who may prescribe it. */
export const AIDS = `
A|Plienkové nohavičky pre dospelých|XS,S,M,L,XL|ks|30|18.4|0
A|Vložky pri strednej inkontinencii|normal,plus,extra|ks|28|11.2|1.6
A|Absorpčné podložky 60x90 cm|-|ks|30|9.8|2.1
A|Kondómový urinál|25 mm,30 mm,35 mm|ks|30|28.5|0|po=URO
A|Zberné vrecko na moč s výpustom|1,5 l,2 l|ks|10|6.9|0
B|Vrecko na stómiu jednodielne|20-60 mm,20-75 mm|ks|30|74.0|0|po=CHI,GIT
B|Podložka na stómiu dvojdielna|45 mm,57 mm,70 mm|ks|5|26.5|0|po=CHI,GIT
C|Obväz hydrokoloidný sterilný|10x10 cm,15x15 cm|ks|10|31.0|3.4
C|Obväz penový s priľnavým okrajom|10x10 cm,15x15 cm|ks|10|42.6|4.9
C|Gáza hydrofilná skladaná sterilná|5x5 cm,7,5x7,5 cm,10x10 cm|ks|25|3.2|0.4
C|Ovínadlo elastické krátkoťažné|8 cm,10 cm,12 cm|ks|1|3.9|0.7
C|Mastný tyl sterilný|10x10 cm|ks|10|7.8|1.1
D|Testovacie prúžky na stanovenie glukózy v krvi|-|ks|50|17.3|0|po=DIA,INT
D|Glukomer so súpravou|-|set|1|29.0|0|po=DIA
D|Ihly do inzulínového pera|4 mm,6 mm,8 mm|ks|100|14.6|1.2
D|Lancety|-|ks|200|9.9|1.5
D|Senzor na kontinuálne monitorovanie glukózy|-|ks|1|48.0|0|po=DIA
E|Kompresívne pančuchy lýtkové II. trieda|S,M,L,XL|pár|1|32.0|8.0
E|Kompresívne pančuchy stehenné II. trieda|S,M,L,XL|pár|1|47.0|12.0
E|Bandáž kolena elastická|S,M,L,XL|ks|1|14.5|4.3
E|Ortéza kolena s kĺbom|S,M,L,XL|ks|1|96.0|9.6|po=ORT,UCH,RHB
E|Ortéza členka stabilizačná|S,M,L|ks|1|41.0|5.5|po=ORT,UCH,RHB
E|Ortéza zápästia|S,M,L|ks|1|22.0|3.9
E|Golier krčný mäkký|S,M,L|ks|1|11.5|2.0
E|Bedrový pás s výstuhami|S,M,L,XL,XXL|ks|1|38.0|7.6
F|Barla podpazušná|-|pár|1|19.0|0
F|Barla francúzska|-|ks|1|8.7|0
F|Palica vychádzková|-|ks|1|7.2|1.0
F|Chodítko štvorkolesové|-|ks|1|79.0|8.0|po=ORT,NEU,RHB,GER
F|Vozík mechanický|38 cm,42 cm,46 cm|ks|1|390.0|0|po=ORT,NEU,RHB
F|Toaletné kreslo|-|ks|1|64.0|0
G|Inhalátor kompresorový|-|ks|1|68.0|6.0|po=TRN,ALG,PED
G|Nadstavec k dávkovanému aerosólu|-|ks|1|12.8|2.2
G|Prietokomer na meranie výdychu|-|ks|1|15.0|1.5|po=TRN,ALG
G|Maska na liečbu spánkového apnoe|S,M,L|ks|1|88.0|0|po=TRN,ORL
H|Matrac antidekubitný s kompresorom|-|ks|1|185.0|0|po=GER,NEU,CHI
H|Podložka antidekubitná na sedenie|-|ks|1|54.0|5.0
I|Načúvací prístroj závesný|-|ks|1|320.0|75.0|po=ORL
I|Batérie do načúvacieho prístroja|10 žltá,13 oranžová,312 hnedá|ks|6|4.4|0
J|Rám okuliarov|-|ks|1|11.0|0|po=OPH
J|Okuliarová šošovka sférická|-|ks|1|7.5|0|po=OPH
K|Striekačka jednorazová|2 ml,5 ml,10 ml|ks|10|1.4|0.2
K|Rukavice vyšetrovacie nesterilné|S,M,L|ks|100|9.2|9.2`;

/** What is done for one patient's own measures. */
export const FOODS = `
P0101|Výživa polymérna s vysokým obsahom energie, vanilka|200 ml|4|11.6
P0102|Výživa polymérna s vysokým obsahom energie, čokoláda|200 ml|4|11.6
P0103|Výživa polymérna s vysokým obsahom bielkovín, kapučíno|200 ml|4|12.9
P0104|Výživa pre diabetikov, jahoda|200 ml|4|13.4
P0105|Výživa s vlákninou, banán|200 ml|4|12.2
P0110|Zahusťovadlo pri poruchách prehĺtania|250 g|1|14.8
P0120|Mlieko dojčenské bez laktózy|400 g|1|15.9
P0121|Mlieko dojčenské s extenzívnym hydrolyzátom|400 g|1|21.3
P0130|Zmes múčna bezlepková|1 kg|1|4.9
P0131|Chlieb bezlepkový|400 g|1|4.1
P0132|Cestoviny bezlepkové|500 g|1|3.6
P0140|Zmes nízkobielkovinová|1 kg|1|7.4`;
