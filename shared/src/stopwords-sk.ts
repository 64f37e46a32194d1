/** Slovak words without a meaning of their own, in lower case and without diacritics. */
export default `
  a aby aj ak aka akaze ake akeho akehoze akej akejze akemu akemuze akeze ako akom akomze akou akouze akoze aku akuze aky akych akychze
  akym akymi akymize akymze akyze ale alebo ani ano asi avsak az ba bez bezo bol bola boli bolo bud bude budem budeme budes budete budu
  by byt cej cez cezo ci cia cie cieho ciemu cim cimi ciu co coho com comu cou coze dalsi dalsia dalsich dalsie dalsieho dalsiemu dalsim
  dalsimi dalsiu dalsom dalsou dnes do este ho hoci i iba ich im ina ine ineho inej inemu ini inom inu iny inych inym inymi ja je jeho
  jej jemu ju k ka kam kamze kazda kazde kazdeho kazdemu kazdi kazdou kazdu kazdy kazdych kazdym kazdymi kaze kde ke ked kedze kej kejze
  keze kie kieho kiehoze kiemu kiemuze kieze koho kom komu kou kouze kto ktora ktore ktorej ktori ktorou ktoru ktory ktorych ktorym
  ktorymi ku kuze ky kyho kyhoze kym kymu kymuze kyze lebo leda ledaze len ma maju mal mala mali mam mame mas mat mate medzi mi mna mne
  mnou moct moj moja moje mojej mojho mojich mojim mojimi mojou moju moze mozem mozeme mozes mozete mozno mozu mu musi musia musiet
  musim musime musis musite my na nad nado najma nam nami nas nasa nase nasej nasho nasi nasich nasim nasimi nasou ne nech neho nej
  nejaka nejake nejakeho nejakej nejakemu nejakom nejakou nejaku nejaky nejakych nejakym nejakymi nemu nez nic nich nicim nicoho nicom
  nicomu nie nieco niektora niektore niektoreho niektorej niektoremu niektorom niektorou niektoru niektory niektorych niektorym
  niektorymi nielen nim nimi no nom nou nu o od odo on ona onho oni ono ony po pod podla podo pokial popod popri potom poza prave pre
  preco pred predo preto pretoze pri s sa seba sebe sebou sem si sme so som ste su svoj svoja svoje svojho svojich svojim svojimi svojou
  svoju ta tak taka takato take takeho takehoto takej takejto takemu takemuto taketo taki taku takuto taky takyto takze tam tato teba
  tebe tebou teda tej tejto ten tento ti tie tieto tiez tito to toho tohoto tohto tom tomto tomu tomuto toto tou touto tu tuto tvoj
  tvoja tvoje tvojej tvojho tvoji tvojich tvojim tvojimi ty tych tym tymi tymto u uz v vam vami vas vasa vase vasej vasho vasi vasich
  vasim ved viac vo vsak vsetci vsetka vsetko vsetky vsetok vy z za zaco zacoze ze zo
`
  .trim()
  .split(/\s+/) as readonly string[];
