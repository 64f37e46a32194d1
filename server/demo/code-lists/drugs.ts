/**
 * Substances: ATC code, name, form and route as the drug database writes them, strengths, sizes of packages, price of the
 * smallest one. Behind them: "po=" fields of specialists who may prescribe it, "ol" a vaccine, "amb" given by doctors only.
 */
export const SUBSTANCES = `
A02BC01|omeprazol|cps end|ora|20 mg,40 mg|14,28,90|2.9
A02BC02|pantoprazol|tbl ent|ora|20 mg,40 mg|28,98|3.1
A03AD01|papaverín|sol inj|imu|30 mg/ml|10|6.4|amb
A03FA01|metoklopramid|tbl|ora|10 mg|40|2.2
A06AD11|laktulóza|sir|ora|667 mg/ml|200,500|4.8
A07DA03|loperamid|cps dur|ora|2 mg|10,20|2.6
A10AB05|inzulín aspart|sol inj|isl|100 U/ml|5|38.2|po=DIA,INT
A10AE04|inzulín glargín|sol inj|isl|100 U/ml,300 U/ml|5|44.6|po=DIA,INT
A10BA02|metformín|tbl flm|ora|500 mg,850 mg,1000 mg|60,120|2.4
A10BB12|glimepirid|tbl|ora|2 mg,3 mg|30,90|3.3|po=DIA,INT
A10BH01|sitagliptín|tbl flm|ora|100 mg|28,98|21.4|po=DIA,INT
A11CC05|cholekalciferol|gtt por|ora|14400 IU/ml|10|4.2
A12BA01|chlorid draselný|tbl plg|ora|1 g|30,100|3.7
B01AA03|warfarín|tbl|ora|3 mg,5 mg|50,100|3.9
B01AB05|enoxaparín|sol inj|isl|4000 IU/0,4 ml,6000 IU/0,6 ml|10|24.5
B01AC04|klopidogrel|tbl flm|ora|75 mg|28,84|6.8
B01AC06|kyselina acetylsalicylová|tbl ent|ora|100 mg|30,100|1.7
B01AF01|rivaroxabán|tbl flm|ora|15 mg,20 mg|28,98|54.3|po=INT,KAR,NEU,HEM
B01AF02|apixabán|tbl flm|ora|2,5 mg,5 mg|60,168|58.9|po=INT,KAR,NEU,HEM
B03AA07|síran železnatý|tbl plg|ora|105 mg|30,100|5.2
B03BB01|kyselina listová|tbl obd|ora|10 mg|30|3.4
B03XA01|epoetín|sol inj|isl|3000 IU/0,3 ml|6|187.0|po=NEF,HEM,ONK
C01AA05|digoxín|tbl|ora|0,125 mg,0,25 mg|30|2.5
C01DA02|glyceroltrinitrát|aer slg|slu|0,4 mg/dávka|200|6.1
C03AA03|hydrochlorotiazid|tbl|ora|25 mg|20,100|1.8
C03CA01|furosemid|tbl|ora|40 mg,125 mg|20,50|1.9
C03DA01|spironolaktón|tbl|ora|25 mg,50 mg|20,100|3.6
C07AB02|metoprolol|tbl plg|ora|50 mg,100 mg|30,100|3.2
C07AB07|bisoprolol|tbl flm|ora|2,5 mg,5 mg,10 mg|30,90|2.8
C07AB12|nebivolol|tbl|ora|5 mg|28,90|4.6
C08CA01|amlodipín|tbl|ora|5 mg,10 mg|30,90|2.1
C09AA04|perindopril|tbl|ora|4 mg,8 mg|30,90|4.4
C09AA05|ramipril|tbl|ora|2,5 mg,5 mg,10 mg|30,100|2.9
C09CA01|losartan|tbl flm|ora|50 mg,100 mg|30,90|4.1
C09CA07|telmisartan|tbl|ora|40 mg,80 mg|28,84|4.9
C10AA05|atorvastatín|tbl flm|ora|10 mg,20 mg,40 mg|30,90|3.5
C10AA07|rosuvastatín|tbl flm|ora|10 mg,20 mg|28,90|4.7
D01AC01|klotrimazol|crm|loc|10 mg/g|20,50|3.3
D07AC01|betametazón|ung|loc|0,5 mg/g|15,30|3.9
G03AA12|drospirenón a etinylestradiol|tbl flm|ora|3 mg/0,03 mg|21,63|11.8
G04BE03|sildenafil|tbl flm|ora|50 mg,100 mg|4,8|12.4
G04CA02|tamsulozín|cps mod|ora|0,4 mg|30,90|4.2
H02AB04|metylprednizolón|tbl|ora|4 mg,16 mg|30,50|4.6
H02AB07|prednizón|tbl|ora|5 mg,20 mg|20|2.3
H03AA01|levotyroxín|tbl|ora|50 µg,75 µg,100 µg|100|2.6
J01AA02|doxycyklín|tbl|ora|100 mg,200 mg|10|3.7
J01CA04|amoxicilín|cps dur|ora|500 mg|16|3.2
J01CE02|fenoxymetylpenicilín|tbl|ora|1,5 MIU|30|6.9
J01CR02|amoxicilín a inhibítor betalaktamázy|tbl flm|ora|875 mg/125 mg|14|5.8
J01DC02|cefuroxím|tbl flm|ora|500 mg|10,14|7.9
J01EE01|sulfametoxazol a trimetoprim|tbl|ora|480 mg|20|2.4
J01FA09|klaritromycín|tbl flm|ora|500 mg|14|7.3
J01FA10|azitromycín|tbl flm|ora|500 mg|3|5.5
J01MA02|ciprofloxacín|tbl flm|ora|500 mg|10|4.4
J01XX01|fosfomycín|gra por|ora|3 g|1|8.6
J05AB01|aciklovir|tbl|ora|400 mg|25|6.2
J07AM01|vakcína proti tetanu|sus inj|imu|40 IU/0,5 ml|1|4.1|ol
J07AL02|vakcína proti pneumokokom|sus inj|imu|0,5 ml|1|58.0|ol
J07BA01|vakcína proti kliešťovej encefalitíde|sus inj|imu|0,5 ml|1|32.5|ol
J07BB02|vakcína proti chrípke|sus inj|imu|0,5 ml|1,10|9.8|ol
J07BC01|vakcína proti hepatitíde B|sus inj|imu|20 µg/ml|1|19.7|ol
L04AX03|metotrexát|tbl|ora|2,5 mg,10 mg|20,50|9.4|po=REU,DER
M01AB05|diklofenak|tbl plg|ora|75 mg,100 mg|20,30|2.7
M01AC06|meloxikam|tbl|ora|15 mg|20,60|3.8
M01AE01|ibuprofén|tbl flm|ora|200 mg,400 mg,600 mg|30,100|2.5
M01AX17|nimesulid|tbl|ora|100 mg|15,30|2.9
M04AA01|alopurinol|tbl|ora|100 mg,300 mg|30,100|2.2
M05BA04|kyselina alendrónová|tbl|ora|70 mg|4,12|5.9|po=REU,INT,ORT,END,GYN
N01BB02|lidokaín|sol inj|iii|10 mg/ml|10|5.3|amb
N02AX02|tramadol|cps dur|ora|50 mg|20,50|3.4
N02BB02|metamizol|tbl flm|ora|500 mg|12,20|2.8
N02BE01|paracetamol|tbl|ora|500 mg|12,24|1.6
N02CC01|sumatriptán|tbl flm|ora|50 mg,100 mg|6,12|9.1
N03AX16|pregabalín|cps dur|ora|75 mg,150 mg|56|8.7|po=NEU,PSY
N05BA12|alprazolam|tbl|ora|0,25 mg,0,5 mg|30|2.3
N05CF02|zolpidem|tbl flm|ora|10 mg|10,20|2.6
N06AB04|citalopram|tbl flm|ora|20 mg|30,90|4.3
N06AB06|sertralín|tbl flm|ora|50 mg,100 mg|28,98|4.8
N06DX02|ginkgo biloba|tbl flm|ora|40 mg|30,100|6.5
N07CA01|betahistín|tbl|ora|16 mg,24 mg|60,100|6.3
P02CA01|mebendazol|tbl|ora|100 mg|6|3.1
R01AA07|xylometazolín|aer nas|loc|1 mg/ml|10|3.8
R01AD09|mometazón|aer nau|loc|50 µg/dávka|140|7.5
R03AC02|salbutamol|sus inh|inh|100 µg/dávka|200|3.6
R03AK07|budezonid a formoterol|plv inh|inh|160 µg/4,5 µg|120|38.0|po=TRN,ALG
R03BB04|tiotropium|plv inh|inh|18 µg|30|31.2|po=TRN,ALG
R05CB01|acetylcysteín|tbl eff|ora|600 mg|10,20|3.9
R05DA04|kodeín|tbl|ora|15 mg,30 mg|10|2.4
R06AE07|cetirizín|tbl flm|ora|10 mg|30,90|2.7
R06AX13|loratadín|tbl|ora|10 mg|30,90|2.8
R06AX27|desloratadín|tbl flm|ora|5 mg|30,90|3.6
S01AA12|tobramycín|gtt oph|oph|3 mg/ml|5|4.4
S01ED01|timolol|gtt oph|oph|5 mg/ml|5|3.9|po=OPH
S02AA15|ciprofloxacín ušný|gtt oto|oto|2 mg/ml|10|6.7
V03AF03|kalciumfolinát|sol inj|iii|10 mg/ml|10|12.8|po=ONK
J07BD52|vakcína proti osýpkam, mumpsu a rubeole|plv inj|imu|0,5 ml|1|11.4|ol
J07BN01|vakcína proti COVID-19|sus inj|imu|0,3 ml|1|18.2|ol
J07CA02|vakcína proti záškrtu, tetanu, čiernemu kašľu a detskej obrne|sus inj|imu|0,5 ml|1|22.6|ol
J07CA09|vakcína proti šiestim ochoreniam|sus inj|imu|0,5 ml|1|46.3|ol`;

/** Makers, as their products are named. None of them exists. */
export const MAKERS = ['Tatrafarm', 'Danubia', 'Lipamed', 'Zorafin'];

/** Groups of drugs, above their substances. */
export const ATC_GROUPS = `
A Tráviaci trakt a metabolizmus
B Krv a krvotvorné orgány
C Kardiovaskulárny systém
D Dermatologiká
G Urogenitálny systém a pohlavné hormóny
H Systémové hormonálne prípravky okrem pohlavných hormónov
J Antiinfektíva na systémové použitie
L Antineoplastiká a imunomodulátory
M Muskuloskeletálny systém
N Nervový systém
P Antiparazitiká, insekticídy a repelenty
R Respiračný systém
S Zmyslové orgány
V Rôzne prípravky`;
