# A driver that was built without Java answers, and tells a service that asks for Java what to do.
set -u

ask() { isql -3 -v -b -d, test <<<'SELECT 6 * 7' 2>&1; }

[[ $(ask) == 42 ]] || ask
sed -i '/^ServiceType=/a ServiceIdentification=LF6_LumenforgeSDKforJava' "$FOLDER/bremdm.ini"
[[ $(ask) == *'built without Java'* ]] || echo "A service with Java gave: $(ask)"
